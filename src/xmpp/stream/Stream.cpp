/*
 * Drives one connection to an XMPP server from its opening tag to a session and carries stanzas
 * both ways. Text from the line passes through mReader to take(), which hands each element on by
 * its kind and by mState. After TLS, login and compression open() starts the stream anew, and
 * takeFeatures() picks the next step. drop() clears what belongs to the connection; mSession,
 * mSent, mHandled and mRequests outlive it, so that a later connection can resume. end() reports
 * to the owner, close() does not.
 */
#include "Stream.h"

#include <algorithm>
#include <array>
#include <deque>
#include <ostream>
#include <set>

#include "Namespaces.h"
#include "Requests.h"
#include "SaslLogin.h"
#include "SentStanzas.h"
#include "StanzaTakers.h"
#include "StreamLine.h"
#include "TlsLayer.h"
#include "XmlReader.h"
#include "base/Clock.h"
#include "base/LogSubsystem.h"
#include "base/Random.h"

namespace Orvane::Xmpp {
namespace {

constexpr const char* kStreams = "http://etherx.jabber.org/streams";
constexpr const char* kStreamErrors = "urn:ietf:params:xml:ns:xmpp-streams";
constexpr const char* kStartTls = "urn:ietf:params:xml:ns:xmpp-tls";
constexpr const char* kBind = "urn:ietf:params:xml:ns:xmpp-bind";
constexpr const char* kSession = "urn:ietf:params:xml:ns:xmpp-session";
constexpr const char* kManagement = "urn:xmpp:sm:3";
constexpr const char* kCompress = "http://jabber.org/protocol/compress";
constexpr const char* kCompressFeature = "http://jabber.org/features/compress";
constexpr const char* kLegacyLogin = "jabber:iq:auth";
constexpr const char* kLegacyLoginFeature = "http://jabber.org/features/iq-auth";

/// From the connection to the end of the login. A server that says nothing would hold us for ever.
constexpr std::uint32_t kLoginPatienceMs = 60'000;

// XEP-0198 counts these three and nothing else, so send() puts only them into mSent and
// takeStanza() counts only them in mHandled.
bool isStanza(const Element& element) {
    return element.is("message") || element.is("presence") || element.is("iq");
}

/// Of stanzas that the server has not acknowledged. Some agree to do it and never do.
constexpr std::size_t kMostUnacknowledged = 100'000'000;

/// A form (XEP-0004) names its fields itself: "muc#roomconfig_roomsecret", or just "secret".
bool isSecretField(const Element& element) {
    return element.is("field") && (element.attribute("type") == "text-private" ||
                                   element.attribute("var").ends_with("secret") ||
                                   element.attribute("var").ends_with("password"));
}

/// Some servers resume a session and then hear nothing of it, though they go on telling us things:
/// prosody, when it was held up as the line broke. Only a new session helps.
constexpr std::uint64_t kDeafMs = 120'000;

/// Without what opens a door: passwords, and the tickets for uploads and push services.
Element masked(const Element& element, bool isSecret = false) {
    constexpr std::array kSecret{"auth",     "response", "challenge", "success",
                                 "password", "digest",   "header"};
    isSecret = isSecret || std::any_of(kSecret.begin(), kSecret.end(),
                                       [&](const char* name) { return element.is(name); });
    Element result(element.name(), element.ns());
    for (const auto& [name, value] : element.attributes()) {
        result.set(name, name == "password" ? "XXXXX" : value);  // of an invitation: XEP-0249
    }
    result.setText(isSecret && !element.text().empty() ? "XXXXX" : element.text());
    for (const Element& child : element.children()) {
        // A form field is known by its own attributes, but its text sits in a <value> below it. So
        // the mark goes from the field to its children.
        result.add(masked(child, isSecretField(element))).addText(child.tail());
    }
    return result;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const StreamEnd& end) {
    // Indexed by StreamEnd::Reason: the names have to stand in the order of the enumerators.
    constexpr std::array kNames{
        "closed",        "I/O error",   "DNS error",         "refused",         "parse error",
        "stream error",  "TLS failed",  "no compression",    "no login method", "login refused",
        "login put off", "no resource", "resumption refused"};
    out << kNames[static_cast<std::size_t>(end.reason)];
    if (!end.condition.empty()) out << " (" << end.condition << ")";
    return out;
}

/// Brings the connection from its first byte to a session, and stanzas to whoever wants them.
class Stream::Impl final : private StreamLine::Owner, private resip::DeadlineTimerHandler {
public:
    Impl(resip::Reactor* worker, StreamOwner& owner)
        : mOwner(owner),
          mRequests(worker, [this](const Element& iq) { return send(iq); }),
          mLine(worker, *this),
          mLoginTimer(worker) {}
    // Requests that still wait are destroyed without an answer, and the owner is not told.
    ~Impl() { drop(); }

    // ---- Connecting

    void connect(const StreamSettings& settings) {
        drop();
        mSettings = settings;
        // After a lost session the stanzas were kept for isWaiting() until now. A session that can
        // be resumed still needs them, to send them again.
        if (!mSession.isResumable) mSent = {};
        const std::string host =
            settings.host.empty() ? settings.address.asciiDomain() : settings.host;
        mHost = host;
        mReader.reset();
        // Cleared here and nowhere else: offers() knows what was announced on each stream of this
        // connection, before and after the login.
        mFeatures.clear();
        mState = State::Connecting;
        mLine.connect({host, settings.port, settings.ipVersion, settings.connectTimeoutSeconds,
                       settings.dns});
    }

    void close() {
        // While connecting there is no open stream that could be closed politely.
        if (mState != State::Off && mState != State::Connecting) {
            write("</stream:stream>");
            mLine.close();
        }
        drop();
        forgetSession();
        // Comes last: a callback that sends something then finds neither a line nor a session, and
        // is refused.
        mRequests.failAll();
    }

    std::chrono::milliseconds patience() const override {
        return std::chrono::seconds(20) + readingTime();
    }
    void breakLine() {
        // The server has been resumed twice or more without acknowledging anything since. With the
        // flag off, end() forgets the session, and the next connection begins a new one.
        if (mUnheardResumptions > 1) mSession.isResumable = false;
        end(StreamEnd::Reason::IoError);
    }

    // ---- Stanzas

    bool send(const Element& stanza) {
        if (!isStanza(stanza)) {
            // Before that it would come between the server and our login.
            if (mState == State::Ready) writeElement(stanza);
            return mState == State::Ready;
        }
        // In a managed session a stanza is taken even without a line, because it can go out after
        // the resumption.
        if (mState != State::Ready && !mIsManaged) {
            LOG_AT(Info, LogSubsystem::XMPP_STACK, "Not connected: a stanza is dropped");
            return false;
        }
        if (mIsManaged && mSent.bytes() > kMostUnacknowledged) {
            // So much unread means that the server does not acknowledge. Without a line there is
            // nothing to end, and the stanza is only refused.
            if (mState == State::Ready) giveUpSession();
            return false;
        }
        const bool isAnswer = isAnswerToPeer(stanza);
        // Only answers to others are held back. What we ask or say ourselves passes them by, and
        // they follow when an acknowledgement comes or the server is found deaf.
        if (isAnswer && hasManyAnswersUnread()) {
            constexpr std::size_t kMostHeld = 5000;
            if (mHeldAnswers.size() < kMostHeld) mHeldAnswers.push_back(stanza);
            return true;
        }
        std::string xml = stanza.toXml();
        if (mState == State::Ready) {
            log("OUT: ", stanza);
            write(xml);
        }
        // A session that waits to be resumed sends it then.
        if (!mIsManaged) return true;
        // Each stanza is added once and in the order of writing, since the server reports a mere
        // count and SentStanzas matches it with the position.
        mSent.add(stanza.attribute("id"), std::move(xml), isAnswer);
        constexpr std::size_t kMany = 128;
        // Asks when 128, 256 and so on are waiting, so the list does not grow unnoticed while we
        // send much.
        if (mSent.size() % kMany == 0) requestAcknowledgement();
        return true;
    }

    void ask(Element iq, Requests::OnAnswer onAnswer, std::chrono::minutes patience) {
        if (iq.attribute("id").empty()) iq.set("id", newId());
        const bool isSent = send(iq);
        const bool hasEnd = patience != patience.zero();
        // The time is measured after send(), so the request itself is part of what the server has
        // to read. One minute with 100,000 bytes unacknowledged becomes 110 seconds. A patience of
        // 0 stays 0, for no end.
        mRequests.add(iq, Jid(iq.attribute("to")), std::move(onAnswer), isSent,
                      hasEnd ? patience + readingTime() : patience);
    }

    bool isWaiting(const std::string& id) const { return mSent.isWaiting(id); }
    bool isAnyWaiting() const { return mIsManaged && mSent.size() > 0; }

    void requestAcknowledgement() {
        if (mState != State::Ready || !mIsManaged) return;
        // One question at a time. What has been sent since is asked about when the answer comes.
        if (std::exchange(mIsAnswerDue, true)) {
            mIsAskedAgain = true;
            if (!isServerDeaf()) return;
            // If nothing has been acknowledged since a resumption, a new session is the cure.
            // Otherwise the held answers go out, because hasManyAnswersUnread() holds nothing back
            // from a deaf server.
            if (mUnheardResumptions) giveUpSession();
            sendHeldAnswers();
        } else {
            // Set only with a question that is really sent, so isServerDeaf() measures from the
            // oldest one without an answer.
            mAskedAtMs = resip::Clock::monoMs();
            writeElement(Element("r", kManagement));
        }
    }
    std::uint32_t handled() const { return mHandled; }
    // The signed difference orders counts across the wrap: from 4294967295 to 1 it is 2, so 1 is
    // the newer one. From 7 to 5 it is -2, and 7 stays.
    void acknowledge(std::uint32_t stanzas) {
        if (mState != State::Ready || !mIsManaged) return;
        // Never fewer than before. The numbers start again at 0 after 2^32.
        if (static_cast<std::int32_t>(stanzas - mAcknowledged) > 0) mAcknowledged = stanzas;
        // Sent even when the number has not moved, since the server may be waiting for a reply.
        writeElement(Element("a", kManagement).set("h", std::to_string(mAcknowledged)));
    }
    void sendBlank() {
        // White space between stanzas means nothing in XMPP, so it can go out at any time without
        // being counted.
        if (mState == State::Ready) write(" ");
    }

    StanzaTakers& takers() { return mTakers; }

    // ---- What there is to know

    bool isReady() const { return mState == State::Ready; }
    const Jid& address() const { return mAddress; }
    bool isOwn(const Jid& from) const {
        return !from || from.bare() == mAddress.bare() ||
               (from.domain() == mAddress.domain() && from.local().empty() &&
                from.resource().empty());
    }
    bool offers(std::string_view name, std::string_view ns) const {
        return mFeatures.contains({std::string(name), std::string(ns)});
    }
    // Null without stream management. A session may be managed and still not be resumable.
    const Session* session() const { return mIsManaged ? &mSession : nullptr; }
    Statistics statistics() const {
        Statistics result = mStatistics;
        result.bytesIn = mLine.bytesIn();
        result.bytesOut = mLine.bytesOut();
        result.isEncrypted = mLine.tls() != nullptr;
        result.isCompressed = mLine.isCompressed();
        return result;
    }
    const XmppConnectionTcpClient* connection() const { return mLine.connection(); }

private:
    /// What the server may need for all that it has not acknowledged. Some are slow on purpose, as
    /// ejabberd is: 3000 bytes a second, with long pauses.
    std::chrono::milliseconds readingTime() const {
        constexpr std::size_t kLargestStanza = 1 << 18;
        // That is 2000 bytes a second: 100,000 bytes give 50 seconds. The cap of 262,144 bytes
        // keeps the result at 131 seconds or less.
        constexpr std::size_t kBytesPerMs = 2;
        return std::chrono::milliseconds(std::min(mSent.bytes(), kLargestStanza) / kBytesPerMs);
    }

    // Roughly in the order of the steps. Resuming takes the place of Binding, StartingSession and
    // Managing, and LegacyLogin leads straight to Ready. negotiate() and takeManagement() read an
    // element by the state, so it is set before the request is written.
    enum class State {
        Off,
        Connecting,
        Opening,       ///< our opening tag is out: the features follow
        StartingTls,   ///< the server will say that it begins
        ShakingHands,  ///< under TLS
        LoggingIn,
        LegacyLogin,
        Compressing,
        Resuming,
        Binding,
        StartingSession,  ///< for servers of old
        Managing,         ///< we have asked for acknowledgements
        Ready,
    };

    /// Lets go of the connection and of all that belongs to it.
    void drop() {
        mLine.drop();
        mState = State::Off;
        mLoginTimer.cancel();
        mLogin.reset();
        // A question that was open on the old line will not be answered on the next one.
        // mUnheardResumptions is left alone, as it counts across connections.
        mIsLoggedIn = mIsAnswerDue = mIsAskedAgain = false;
    }

    /// Soon: whoever sends is in the middle of something.
    void giveUpSession() {
        // onTimer() then calls end(), which forgets the session because of this flag. The login
        // timer is free for this, since ready() has cancelled it.
        mSession.isResumable = false;
        mLoginTimer.expires_from_now(0);
        mLoginTimer.async_wait(this, 0, nullptr);
    }

    /// What was sent is still known, for those who want to tell what is lost.
    void forgetSession() {
        // mSent is left for isWaiting() and goes with the next connect() or takeEnabled().
        mIsManaged = false;
        mSession = {};
        mHeldAnswers.clear();
    }

    void loseSession() {
        // Goes first, so that end() finds no session to keep and fails the requests that wait.
        forgetSession();
        end(StreamEnd::Reason::ResumeRefused);
    }

    void end(StreamEnd::Reason reason, std::string condition = {}, std::string text = {}) {
        // Only the first reason counts. A step that fails after the stream has ended does not tell
        // the owner twice.
        if (mState == State::Off) return;
        const StreamEnd end{reason, std::move(condition), std::move(text)};
        LOG_AT(Info, LogSubsystem::XMPP_STACK, "Stream to " << mHost << " ended: " << end);
        const bool isLineLost =
            reason == StreamEnd::Reason::IoError || reason == StreamEnd::Reason::StreamError;
        // The closing tag is left out where the line is gone, where the server has closed with an
        // error, and where TLS failed.
        if (!isLineLost && reason != StreamEnd::Reason::TlsFailed) write("</stream:stream>");
        // All is let go before the owner hears of it, so it may call connect() again from within
        // onStreamEnded().
        drop();
        // Whoever cannot resume lets the session go with `close`.
        if (!mSession.isResumable) {
            forgetSession();
            mRequests.failAll();
        }
        mOwner.onStreamEnded(end);
    }

    // ---- Text

    void onLineOpen() override {
        // One timer covers TLS, login and binding together. It runs on through the restarts of the
        // stream until ready() or drop() cancels it.
        mLoginTimer.expires_from_now(kLoginPatienceMs);
        mLoginTimer.async_wait(this, 0, nullptr);
        open();
    }
    // Reached when the login takes too long and when giveUpSession() wants the stream ended in a
    // later turn.
    void onTimer(unsigned short, void*) override { end(StreamEnd::Reason::IoError); }

    void onLineSecure() override {
        LOG_AT(Debug, LogSubsystem::XMPP_STACK, "connection encryption active");
        if (mSettings.logTlsSessions) {
            LOG_AT(Debug, LogSubsystem::XMPP_OPENSSL,
                   "RSA Session-ID:" << mLine.tls()->sessionId());
        }
        // What was said before TLS does not count any more: a new header goes out, and the server
        // sends its features again.
        open();
    }

    void onLineEnded(StreamEnd::Reason reason) override {
        if (reason == StreamEnd::Reason::TlsFailed) {
            LOG_AT(Err, LogSubsystem::XMPP_STACK, "TLS handshake failed!");
        }
        end(reason);
    }

    void onLineUnreadable() override {
        if (mState == State::Off) return;
        LOG_AT(Err, LogSubsystem::XMPP_STACK, "parse error (at pos " << mLine.bytesIn() << ")");
        // end() adds the closing tag behind this, as the line itself still works.
        write(
            "<stream:error><restricted-xml xmlns='urn:ietf:params:xml:ns:xmpp-streams'/>"
            "</stream:error>");
        end(StreamEnd::Reason::ParseError);
    }

    bool onLineText(std::string_view text) override {
        // Elements that were complete before the unreadable part are still handled; the result is
        // looked at only after them.
        const bool isGood = mReader.read(text);
        // What an element does may end the stream, or begin another one.
        while (auto event = mReader.next()) {
            if (mState == State::Off) return false;
            // The event no longer belongs to the reader, so the element survives when a step such
            // as open() or shakeHands() resets mReader.
            take(std::move(*event));
        }
        return isGood && mState != State::Off;
    }

    void write(std::string_view text) {
        mLine.write(text);
        // Each step of the login decides how the next one is written.
        if (mState != State::Ready) mLine.flush();
    }

    void writeElement(const Element& element) {
        log("OUT: ", element);
        write(element.toXml());
    }

    void log(const char* direction, const Element& element) const {
        // Comes before masked(), which copies the whole element; that cost arises only when
        // stanzas are logged.
        if (!mSettings.logStanzas) return;
        LOG_AT(Debug, LogSubsystem::XMPP_STACK, direction << masked(element).toXml());
    }

    // ---- From the connection to the session

    void open() {
        mState = State::Opening;
        // Each stream is an XML document of its own, and its header would be an error in the
        // middle of the last one.
        mReader.reset();
        write("<?xml version='1.0' ?><stream:stream to='" + mSettings.address.domain() +
              "' xmlns='jabber:client' xmlns:stream='" + kStreams +
              "' xml:lang='en' version='1.0'>");
    }

    void take(XmlReader::Event event) {
        Element& element = event.element;
        if (event.kind == XmlReader::Event::Kind::Opened) return takeHeader(element);
        if (event.kind == XmlReader::Event::Kind::Closed) {
            LOG_AT(Debug, LogSubsystem::XMPP_STACK, "stream closed");
            return end(StreamEnd::Reason::Closed);
        }
        log(" IN: ", element);
        if (element.is("error", kStreams)) return takeStreamError(element);
        // Before Ready an iq is the answer to a request of our own, and negotiate() compares its
        // id. It is not counted in mHandled, which starts with the session.
        if (mState == State::Ready && isStanza(element)) return takeStanza(element);
        if (element.ns() == kManagement) return takeManagement(element);
        negotiate(element);
    }

    void takeHeader(const Element& header) {
        // legacyDigest() needs it for the old login.
        mStreamId = header.attribute("id");
        const std::string& version = header.attribute("version");
        // "1.0" gives 1 and passes. Without the attribute the text is empty, and the stream ends
        // here just as it does for "2.0".
        if (resip::Data(version.substr(0, version.find('.'))).toInt() != 1) {
            LOG_AT(Debug, LogSubsystem::XMPP_STACK,
                   "This server is not XMPP-compliant (it does not send a 'version' attribute). "
                   "Please fix it or try another one.");
            end(StreamEnd::Reason::StreamError, "unsupported-version");
        }
    }

    void takeStreamError(const Element& error) {
        std::string condition = "undefined-condition";
        std::string text;
        for (const Element& child : error.children()) {
            if (child.ns() != kStreamErrors) continue;
            if (child.is("text")) {
                text = child.text();
            } else {
                condition = child.name();
                // In this condition the element itself holds the address to go to, so the owner
                // gets that as the text.
                if (condition == "see-other-host") text = child.text();
            }
        }
        end(StreamEnd::Reason::StreamError, condition, text);
    }

    void negotiate(const Element& element) {
        switch (mState) {
            case State::Opening:
                if (element.is("features", kStreams)) takeFeatures(element);
                return;
            case State::StartingTls:
                if (element.is("proceed", kStartTls)) return shakeHands();
                // An answer other than <proceed> ends the stream; going on would mean logging in
                // without TLS.
                return end(StreamEnd::Reason::TlsFailed);
            case State::LoggingIn:
                if (element.ns() == kSasl) takeLogin(element);
                return;
            case State::LegacyLogin:
                // Everything but the reply to our own request is passed over, as it says nothing
                // about the login.
                if (!element.is("iq") || element.attribute("id") != mOwnRequest) return;
                if (element.attribute("type") != "result") {
                    return end(StreamEnd::Reason::LoginRefused, errorCondition(element));
                }
                // The old login has no binding step in which the server names our address, so it
                // is put together from what we asked for.
                mAddress = mSettings.address.with(mLegacyResource);
                return ready(false);
            case State::Compressing:
                if (!element.is("compressed", kCompress)) {
                    return end(StreamEnd::Reason::CompressionFailed);
                }
                // Comes before open(), because the new header has to be compressed already.
                mLine.compress();
                return open();
            case State::Binding:
                if (element.is("iq") && element.attribute("id") == mOwnRequest) takeBound(element);
                return;
            case State::StartingSession:
                // The type is not looked at: the resource is bound by now, and an error here does
                // not stop us from going on.
                if (element.is("iq") && element.attribute("id") == mOwnRequest) manage();
                return;
            case State::Ready:
                // Elements in other namespaces are passed over in silence, such as extensions that
                // we do not know.
                if (element.ns() != "jabber:client") return;
                LOG_AT(Err, LogSubsystem::XMPP_STACK,
                       "Invalid stanza received: " << element.name());
                return;
            // Either nothing is expected yet, or takeManagement() deals with the answer.
            default:
                return;
        }
    }

    // Runs once for each stream and takes one step. With TLS and compression wanted, the first
    // pass asks for TLS, the second logs in, the third asks for compression and the fourth resumes
    // or binds. The tests have to stay in this order, so that the login comes after the
    // encryption.
    void takeFeatures(const Element& features) {
        for (const Element& feature : features.children()) {
            mFeatures.emplace(feature.name(), feature.ns());
        }
        if (mSettings.security && !mLine.tls()) {
            // Nothing that we say may be read by others.
            if (!features.child("starttls", kStartTls)) {
                LOG_AT(Err, LogSubsystem::XMPP_STACK, mHost << " offers no TLS");
                return end(StreamEnd::Reason::TlsFailed);
            }
            mState = State::StartingTls;
            return writeElement(Element("starttls", kStartTls));
        }
        // mIsLoggedIn survives open() and is reset by drop(), so a restart on the same line does
        // not log in again.
        if (!mIsLoggedIn) return logIn(features);
        if (mSettings.compress && !mLine.isCompressed() && offersZlib(features)) {
            mState = State::Compressing;
            return writeElement(
                Element("compress", kCompress).add(Element("method").setText("zlib")));
        }
        if (mSession.isResumable) {
            // Another make may answer in its place by now, and would keep silent.
            if (!offers("sm", kManagement)) return loseSession();
            mState = State::Resuming;
            // The resume request carries this number, so it counts as an acknowledgement, and
            // acknowledge() must not fall behind it.
            mAcknowledged = mHandled;
            return writeElement(Element("resume", kManagement)
                                    .set("h", std::to_string(mHandled))
                                    .set("previd", mSession.id));
        }
        bind();
    }

    static bool offersZlib(const Element& features) {
        const auto& methods = features.child("compression", kCompressFeature).children();
        return std::any_of(methods.begin(), methods.end(), [](const Element& method) {
            return method.is("method") && method.text() == "zlib";
        });
    }

    void shakeHands() {
        mState = State::ShakingHands;
        mReader.reset();  // whatever came behind this was not from the server
        const auto decide = [this](resip::TlsConnectionInfo& info) {
            // The owner has the last word on the certificate.
            const bool isAccepted = mOwner.onCertificate(info);
            if (!isAccepted) {
                LOG_AT(Err, LogSubsystem::XMPP_STACK,
                       "Server's certificate [" << info.server << "] rejected!");
            }
            return isAccepted;
        };
        // The name given to TLS is the domain of the address, not mHost, which the settings may
        // have replaced.
        mLine.encrypt(mSettings.security, mSettings.address.asciiDomain(), decide);
    }

    // ---- Login

    void logIn(const Element& features) {
        std::set<std::string> offered;
        for (const Element& method : features.child("mechanisms", kSasl).children()) {
            offered.insert(method.text());
        }
        // The old way is taken only if the server offers no SASL method at all.
        if (offered.empty() && features.child("auth", kLegacyLoginFeature)) return logInAsOfOld();
        const TlsLayer* const tls = mLine.tls();
        // Without TLS isEncrypted is false, which rules out PLAIN, and there is no channel
        // binding. Keys from the settings are shared with later connections, so that those need
        // not derive them again; otherwise they last as long as this login.
        mLogin = std::make_unique<SaslLogin>(
            SaslLogin::Identity{
                mSettings.address.local(), mSettings.address.domain(), mHost, mSettings.password,
                tls != nullptr, tls ? tls->channelBinding() : "",
                mSettings.scramKeys ? mSettings.scramKeys : std::make_shared<ScramKeys>()},
            std::move(offered));
        tryLogin();
    }

    void tryLogin() {
        // After a refusal the same SaslLogin is asked again. It remembers what has been tried, so
        // the attempts come to an end.
        const auto request = mLogin->begin();
        if (!request) {
            LOG_AT(Err, LogSubsystem::XMPP_STACK,
                   "The server doesn't support any auth mechanisms we know about");
            return end(StreamEnd::Reason::NoLoginMethod);
        }
        mState = State::LoggingIn;
        writeElement(*request);
    }

    void takeLogin(const Element& element) {
        if (element.is("challenge")) {
            const auto response = mLogin->respond(element);
            if (response) return writeElement(*response);
            LOG_AT(Err, LogSubsystem::XMPP_STACK, "The server sent a challenge that is none");
            return end(StreamEnd::Reason::LoginRefused);
        }
        if (element.is("failure")) {
            LOG_AT(Err, LogSubsystem::XMPP_STACK, "SASL authentication failed!");
            switch (mLogin->judge(element)) {
                case SaslLogin::Refusal::TryNext:
                    return tryLogin();
                case SaslLogin::Refusal::PutOff:
                    // Kept apart from LoginRefused, so the owner can tell a passing trouble from a
                    // wrong password.
                    return end(StreamEnd::Reason::LoginPutOff);
                case SaslLogin::Refusal::Refused:
                    return end(StreamEnd::Reason::LoginRefused);
            }
        }
        if (!element.is("success")) return;
        // Has to come before mIsLoggedIn is set: in SCRAM a server that does not know the password
        // can say "success" but cannot sign it.
        if (!mLogin->isProven(element)) {
            LOG_AT(Err, LogSubsystem::XMPP_STACK, "The Server response could not be verified!");
            return end(StreamEnd::Reason::LoginRefused);
        }
        LOG_AT(Debug, LogSubsystem::XMPP_STACK, "SASL authentication successful");
        mLogin.reset();
        mIsLoggedIn = true;
        // SASL demands a new stream. The features that follow are those for users who are logged
        // in, among them binding and stream management.
        open();
    }

    /// XEP-0078, with the digest alone.
    void logInAsOfOld() {
        mState = State::LegacyLogin;
        mLegacyResource = mSettings.address.resource();
        // The old protocol requires a resource, and the server does not make one up, so a random
        // one fills the gap.
        if (mLegacyResource.empty()) mLegacyResource = newId();
        Element query("query", kLegacyLogin);
        query.add(Element("username").setText(mSettings.address.local()));
        query.add(Element("digest").setText(legacyDigest(mStreamId, mSettings.password)));
        query.add(Element("resource").setText(mLegacyResource));
        request(std::move(query));
    }

    // ---- Session

    /// A request of the stream's own, before others can send any.
    void request(Element payload) {
        // Goes past send() and mRequests, which are for the session that does not exist yet. One
        // id is enough, as the next request is made only after the answer to the last.
        mOwnRequest = newId();
        writeElement(
            Element("iq").set("type", "set").set("id", mOwnRequest).add(std::move(payload)));
    }

    void bind() {
        mState = State::Binding;
        Element bind("bind", kBind);
        const std::string& resource = mSettings.address.resource();
        // Without a wish the server chooses the resource.
        if (!resource.empty()) bind.add(Element("resource").setText(resource));
        request(std::move(bind));
    }

    void takeBound(const Element& iq) {
        // The server may bind another resource than we asked for, so its word is taken. An error
        // holds no address and leaves this one empty.
        mAddress = Jid(iq.child("bind", kBind).child("jid").text());
        if (iq.attribute("type") != "result" || !mAddress) {
            return end(StreamEnd::Reason::BindRefused, errorCondition(iq));
        }
        LOG_AT(Info, LogSubsystem::XMPP_STACK, "Bound to " << mAddress);
        if (!offers("session", kSession)) return manage();
        mState = State::StartingSession;
        request(Element("session", kSession));
    }

    void manage() {
        // The stream works without management too, but then nothing is kept for a resumption.
        if (!mSettings.manage || !offers("sm", kManagement)) return ready(false);
        mState = State::Managing;
        Element enable("enable", kManagement);
        if (mSettings.resume) {
            enable.set("resume", "true");
            // With 0 no limit is asked for, and the server uses its own.
            if (mSettings.maxResumeSeconds > 0) {
                enable.set("max", std::to_string(mSettings.maxResumeSeconds));
            }
        }
        writeElement(enable);
    }

    void takeManagement(const Element& element) {
        // The owner replies through acknowledge() with the number that it has really dealt with,
        // which may be less than mHandled.
        if (element.is("r")) return mOwner.onStreamAsked();
        if (element.is("a")) {
            if (mIsManaged) takeAcknowledgement(element);
        } else if (mState == State::Managing) {
            if (element.is("enabled")) takeEnabled(element);
            // Reached after a refusal too. mIsManaged is set only by takeEnabled(), so the session
            // then goes on without counting.
            ready(false);  // without, where the server refuses
        } else if (mState == State::Resuming) {
            if (!element.is("resumed") || element.attribute("previd") != mSession.id) {
                // Even a refusal can say how much had arrived. Taking it in first leaves in mSent
                // only what may really be lost.
                if (!element.attribute("h").empty()) takeAcknowledgement(element);
                return loseSession();
            }
            // Set ahead of ready(), because requestAcknowledgement() does nothing in another
            // state.
            mState = State::Ready;
            // Nobody may come in between with something newer.
            mSent.acknowledge(countOf(element));
            // With 5 stanzas sent and h=3, the numbers 4 and 5 go out again. They are written as
            // text and not through send(), which would add them to mSent a second time.
            mSent.forEach([this](const std::string& xml) { write(xml); });
            ++mUnheardResumptions;
            // Asks at once, to find out whether the server hears us. Only an acknowledgement sets
            // mUnheardResumptions back to 0.
            requestAcknowledgement();
            ready(true);
            mOwner.onStreamAcknowledged();
        }
    }

    void takeEnabled(const Element& enabled) {
        mIsManaged = true;
        // Both sides count from 0 after <enabled>, and a fresh SentStanzas starts its numbers
        // anew. Leftovers of an earlier session would shift the match.
        mSent = {};
        mHandled = mAcknowledged = 0;
        mUnheardResumptions = 0;
        const std::string& resume = enabled.attribute("resume");
        const int max = resip::Data(enabled.attribute("max")).toInt();
        mSession.id = enabled.attribute("id");
        mSession.location = enabled.attribute("location");
        // When the server names no limit, the one that we asked for is assumed.
        mSession.maxSeconds = enabled.attribute("max").empty() ? mSettings.maxResumeSeconds : max;
        // XML allows "1" for true. Without an id there is nothing to put into "previd", so such a
        // session cannot be resumed.
        mSession.isResumable = (resume == "true" || resume == "1") && !mSession.id.empty();
    }

    static std::uint32_t countOf(const Element& element) {
        return resip::Data(element.attribute("h")).toUInt32();
    }
    void takeAcknowledgement(const Element& element) {
        mSent.acknowledge(countOf(element));
        // Cleared before the next question is asked; otherwise requestAcknowledgement() would take
        // the old one for unanswered and send nothing.
        mIsAnswerDue = false;
        mUnheardResumptions = 0;
        if (std::exchange(mIsAskedAgain, false)) requestAcknowledgement();
        // The acknowledgement has made room. What does not fit yet is held back again by send().
        sendHeldAnswers();
        mOwner.onStreamAcknowledged();
    }

    void ready(bool isResumed) {
        mState = State::Ready;
        // Stopped before the owner hears of the session, so that the login's limit cannot end it.
        // giveUpSession() can use the timer from here on.
        mLoginTimer.cancel();
        mOwner.onStreamReady(isResumed);
    }

    // ---- Stanzas

    bool isServerDeaf() const {
        return mIsAnswerDue && resip::Clock::monoMs() > mAskedAtMs + kDeafMs;
    }

    /// What somebody else has asked for.
    bool isAnswerToPeer(const Element& stanza) const {
        // An iq answers by its type, a message by carrying a receipt. Answers to our own account
        // or server are left out and so never held back.
        const std::string& type = stanza.attribute("type");
        const bool isAnswer = stanza.is("iq") ? type == "result" || type == "error"
                                              : bool(stanza.child("received", kReceipts));
        return isAnswer && !isOwn(Jid(stanza.attribute("to")));
    }

    /// Behind more of them, what we say ourselves would wait for minutes where the server reads
    /// slowly.
    bool hasManyAnswersUnread() {
        constexpr std::size_t kMany = 1 << 16;
        if (!mIsManaged || mSent.bytesOfAnswers() < kMany / 2) return false;
        // Asks from 32,768 bytes on, while answers are held only above 65,536. So the
        // acknowledgement often arrives before anything has to wait.
        requestAcknowledgement();
        // A server that does not reply would keep the answers here for good, so they flow again
        // once it counts as deaf.
        return mSent.bytesOfAnswers() > kMany && !isServerDeaf();
    }

    void sendHeldAnswers() {
        // The list is emptied before the loop, as send() may put an answer back or lead here
        // again.
        for (const Element& answer : std::exchange(mHeldAnswers, {})) send(answer);
    }

    void takeStanza(Element& stanza) {
        // Counted before any check, even if the stanza is then thrown away: the server counts what
        // it has sent, and a difference would spoil the resumption.
        ++mHandled;
        ++mStatistics.stanzasIn;
        // Without a sender it is from our own server. Nobody else may pass for that.
        const std::string& from = stanza.attribute("from");
        if (!from.empty() && !Jid(from)) {
            LOG_AT(Warning, LogSubsystem::XMPP_STACK, "A stanza from nobody: " << from);
            return;
        }
        if (keptId(stanza.attribute("id")).empty()) stanza.set("id", "");
        if (stanza.is("iq")) return takeIq(stanza);
        // Nothing is sent back when nobody takes a message or presence, unlike with a request.
        mTakers.offer(stanza);
    }

    void takeIq(Element& iq) {
        const std::string& type = iq.attribute("type");
        if (type == "result" || type == "error") {
            const Jid from(iq.attribute("from"));
            // A request to our own server may be answered without a sender, from our bare address
            // or from the domain, so these count as the same. For anybody else the address has to
            // match exactly, or a stranger who guesses the id could answer.
            const bool isKnown = mRequests.answer(iq, [&](const Jid& asked) {
                return asked == from || (isOwn(asked) && isOwn(from));
            });
            if (!isKnown) {
                LOG_AT(Info, LogSubsystem::XMPP_STACK, "An answer from " << from << " to nothing");
            }
            return;
        }
        if (type != "get" && type != "set") return;
        // XMPP wants a reply to each "get" and "set", or the other side would wait in vain. The
        // error passes through send(), so it is counted and may be held like other answers.
        if (!mTakers.offer(iq)) send(errorTo(iq, "service-unavailable"));
    }

    StreamOwner& mOwner;
    StreamSettings mSettings;
    State mState = State::Off;

    // Of one connection.
    std::unique_ptr<SaslLogin> mLogin;
    XmlReader mReader;
    std::string mHost;
    std::string mStreamId;
    std::string mOwnRequest;
    std::string mLegacyResource;
    bool mIsLoggedIn = false;
    bool mIsAnswerDue = false;     ///< we have asked how much the server has
    bool mIsAskedAgain = false;    ///< and want to know once more
    int mUnheardResumptions = 0;   ///< since the server has last answered
    std::uint64_t mAskedAtMs = 0;  ///< how much it has
    // Pairs of name and namespace, as the same name can appear in several namespaces.
    std::set<std::pair<std::string, std::string>> mFeatures;

    // Of the session.
    Jid mAddress;
    bool mIsManaged = false;
    Session mSession;
    SentStanzas mSent;
    std::deque<Element> mHeldAnswers;  ///< until the server has read more of the earlier ones
    // Kept while the line is down, since the server compares it on resumption with what it has
    // sent.
    std::uint32_t mHandled = 0;
    std::uint32_t mAcknowledged = 0;  ///< of these
    // Requests survive a broken line as long as the session can be resumed, because their answers
    // may still come.
    Requests mRequests;
    Statistics mStatistics;

    StanzaTakers mTakers;

    // Members are destroyed in reverse order, so the line and the timer go before the things that
    // their callbacks use.
    StreamLine mLine;
    resip::DeadlineTimer mLoginTimer;
};

Stream::Stream(resip::Reactor* worker, StreamOwner& owner)
    : mImpl(std::make_unique<Impl>(worker, owner)) {}
// Stands here because the unique_ptr needs the complete Impl to delete it.
Stream::~Stream() = default;

bool Stream::send(Element stanza) {
    return mImpl->send(stanza);
}
bool Stream::isWaiting(const std::string& id) const {
    return mImpl->isWaiting(id);
}
bool Stream::isAnyWaiting() const {
    return mImpl->isAnyWaiting();
}

void Stream::requestAcknowledgement() {
    mImpl->requestAcknowledgement();
}
void Stream::ask(Element iq, std::function<void(const Element&)> onAnswer,
                 std::chrono::minutes patience) {
    mImpl->ask(std::move(iq), std::move(onAnswer), patience);
}
// The list keeps only a weak pointer, so the taker is asked just as long as the caller holds the
// Subscription.
Subscription Stream::serve(std::string name, std::string ns, Taker taker) {
    return mImpl->takers().serve(std::move(name), std::move(ns), std::move(taker));
}
Subscription Stream::onMessage(Order order, Taker taker) {
    return mImpl->takers().onMessage(order, std::move(taker));
}
Subscription Stream::onPresence(Order order, Taker taker) {
    return mImpl->takers().onPresence(order, std::move(taker));
}
std::string Stream::newId() {
    return resip::Random::cryptoHex(12).toString();
}
bool Stream::isReady() const {
    return mImpl->isReady();
}
const Jid& Stream::address() const {
    return mImpl->address();
}
bool Stream::isOwn(const Element& stanza) const {
    return mImpl->isOwn(Jid(stanza.attribute("from")));
}
bool Stream::offers(std::string_view name, std::string_view ns) const {
    return mImpl->offers(name, ns);
}
void Stream::connect(const StreamSettings& settings) {
    mImpl->connect(settings);
}
void Stream::close() {
    mImpl->close();
}
std::chrono::milliseconds Stream::patience() const {
    return mImpl->patience();
}
void Stream::breakLine() {
    mImpl->breakLine();
}
// Points into Impl, whose contents change when a session is begun or forgotten; copy what has to
// last longer.
const Stream::Session* Stream::session() const {
    return mImpl->session();
}
void Stream::sendBlank() {
    mImpl->sendBlank();
}
std::uint32_t Stream::handled() const {
    return mImpl->handled();
}
void Stream::acknowledge(std::uint32_t stanzas) {
    mImpl->acknowledge(stanzas);
}
Stream::Statistics Stream::statistics() const {
    return mImpl->statistics();
}
std::string Stream::remote() const {
    // Null is possible here, and an empty text then stands for no connection.
    const auto* const connection = mImpl->connection();
    return connection ? connection->remote() : "";
}
std::string Stream::remoteAddress() const {
    const auto* const connection = mImpl->connection();
    return connection ? connection->remoteAddress().addressText().toString() : "";
}

}  // namespace Orvane::Xmpp
