/*
 * Keeps one XMPP account connected for as long as no restriction stands in mRestrictions. Removing
 * a restriction or changing settings schedules connect(), which builds a stream; the stream
 * answers through onStreamReady() or onStreamEnded(), and handleEnd() then chooses between
 * resuming the session, trying again later and stopping. mState, mStream and the timers are shared
 * by all these steps, and endSession() is the one place that takes a session apart. Tasks posted
 * for later hold the account weakly and compare the stream, so an answer meant for an earlier
 * stream is dropped.
 */
#include "XmppAccountImpl.h"

#include <orvane/IpHelpers.h>

#include <algorithm>
#include <stdexcept>

#include "CertificateDecision.h"
#include "XmppAccountInterface.h"
#include "XmppRecords.h"
#include "base/Clock.h"
#include "base/Random.h"
#include "base/json/WriteMember.h"
#include "net/DnsClient.h"
#include "net/InternetAddress.h"
#include "xmpp/stream/SaslLogin.h"

namespace Orvane {
namespace XmppAccount {
namespace {

using Status = XmppAccountStatusChangedEvent;
using Reason = Xmpp::StreamEnd::Reason;

// The short delay, for when there is no crowd to spread out: after a change of settings, after a
// restriction is lifted, or when our own line was found dead.
constexpr std::uint64_t kFirstDelayMs = 2000;
// After ordinary failures the pause grows by this step. A failure straight after a success waits 5
// s; the first scheduled try has already raised mRetries to 1, so its failure waits 10 s, the next
// one 15 s.
constexpr std::uint64_t kRetryStepMs = 5000;
// Caps the growth at 12 * 5000 ms, which is one minute.
constexpr unsigned kMostSteps = 12;
/// Servers ban an address after some wrong passwords within ten minutes, and directories lock a
/// user after some within half an hour. So it is doubled each time.
constexpr std::uint64_t kPauseAfterRefusalMs = 300'000;
// The pauses after refused logins are thus 5, 10, 20, 40 and then 80 minutes, where they stay
// until a login succeeds and connected() clears mRefusals.
constexpr unsigned kMostDoublings = 4;
// Upper bound on how long we try to resume, even if the server offers to keep the session longer.
constexpr int kLongestResumptionSeconds = 600;
/// Servers that send us to and fro get no more than these without a pause.
constexpr unsigned kMostRedirects = 3;

const char* textOf(XmppAccountErrorCode code) {
    switch (code) {
        case NoHandlerSet:
            return "XMPP account cannot be enabled before handler is set";
        case IoError:
            return "Send/receive error";
        case DnsError:
            return "DNS lookup error";
        case HostNotFound:
            return "Host not found";
        case ConnectionRefused:
            return "Connection refused";
        case AlreadyEnabled:
            return "XMPP account already enabled";
        case NotEnabled:
            return "XMPP account is not enabled";
        case AlreadyConnected:
            return "Already connected";
        case NotConnected:
            return "Not connected";
        case ParseError:
            return "XMPP parse error";
        case StreamError:
            return "XMPP stream error";
        case TlsFailed:
            return "TLS failed";
        case CompressionFailed:
            return "Compression failed";
        case UnsupportedAuthMech:
            return "No supported authentication mechanism";
        case AuthenticationFailed:
            return "Authentication failed";
        case NotDisconnected:
            return "Not disconnected";
        // Codes without a case give an empty text; report() and fireErrorCode() pass it on as it
        // is.
        default:
            return "";
    }
}

// Several reasons share one public code, so the code alone cannot tell what happens next:
// LoginRefused and LoginPutOff look alike to the application, yet nextTryAfter() gives them
// different pauses. BindRefused has no case here and is told as StreamError.
XmppAccountErrorCode codeOf(Reason reason) {
    switch (reason) {
        case Reason::IoError:
        case Reason::ResumeRefused:
            return IoError;
        case Reason::DnsError:
            return DnsError;
        case Reason::ConnectionRefused:
            return ConnectionRefused;
        case Reason::ParseError:
            return ParseError;
        case Reason::TlsFailed:
            return TlsFailed;
        case Reason::CompressionFailed:
            return CompressionFailed;
        case Reason::NoLoginMethod:
            return UnsupportedAuthMech;
        case Reason::LoginRefused:
        case Reason::LoginPutOff:
            return AuthenticationFailed;
        default:
            return StreamError;
    }
}

const char* nameOf(XmppAccountRestriction restriction) {
    return restriction == NetworkRestriction ? "NetworkRestriction" : "UserDisabledRestriction";
}

/// As it stands in the log: without the password.
std::string forLog(XmppAccountSettings settings) {
    // The settings came by value, so the mask is put on a copy and the account keeps its password.
    // An empty password stays empty, which lets the log show that none was set.
    if (!settings.password.empty()) settings.password = "XXXXX";
    std::string text;
    Json::CommandWriter writer(text);
    writer.StartObject();
    Json::WriteMember(writer, "XmppAccountSettings", settings);
    writer.EndObject();
    return text;
}

void logResource(const XmppAccountSettings& settings, const std::string& boundResource) {
    // Follows the same preference as streamSettings(): the resource in the settings first, then
    // the one bound last time. Keep the two in step, or the log will name a resource that is not
    // used.
    if (!settings.resource.empty()) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Use resource in settings: " << settings.resource);
    } else if (!boundResource.empty()) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Use resource from previous successful login session: " << boundResource);
    } else {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "No resource specified");
    }
}

void logReason(XmppAccountHandle account, const Xmpp::StreamEnd& end) {
    if (end.reason == Reason::ResumeRefused) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "stream resumption failed: handle=" << account);
    } else if (end.reason == Reason::BindRefused) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Resource binding error: handle=" << account << " gloox error=" << end.condition);
    } else if (end.reason == Reason::StreamError) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Gloox stream error: handle=" << account << " error=" << end.condition);
    }
}

/// The version of TLS to speak.
int versionOf(int version) {
    // streamSettings() has already replaced a default in the account by the phone's option, so a
    // default that arrives here means that neither of them named a version.
    if (version == SipAccount::TLS_DEFAULT) return SipAccount::SSL_HIGHEST;
    // Every other value passes unchanged; 1.0 and 1.1 are raised to 1.2 below, with a warning.
    if (version != SipAccount::TLS_V1_0 && version != SipAccount::TLS_V1_1) return version;
    LOG_AT(Warning, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccount getSSLType: explicit TLS "
               << (version == SipAccount::TLS_V1_0 ? "1.0" : "1.1")
               << " selection is no longer supported; using TLS 1.2");
    return SipAccount::TLS_V1_2;
}

}  // namespace

// Both copies of the settings start out equal, so applySettings() finds a difference only once
// mPendingSettings has been changed. The SCRAM keys live here and not in a stream, so that each
// new stream gets the same store.
XmppAccountImpl::XmppAccountImpl(XmppAccountHandle handle, const XmppAccountSettings& settings,
                                 XmppAccountInterface& module)
    : mHandle(handle),
      mModule(module),
      mSettings(settings),
      mPendingSettings(settings),
      mScramKeys(std::make_shared<Xmpp::ScramKeys>()),
      mRoster(module.sdkReactor()),
      mDiscovery(module.sdkReactor(), handle),
      mKeepAliveTimer(module.sdkReactor()),
      mConnectTimer(module.sdkReactor()),
      mWindowTimer(module.sdkReactor()),
      mAckTimer(module.sdkReactor()),
      mUnheardTimer(module.sdkReactor()),
      mDoubtTimer(module.sdkReactor()),
      mFarewellTimer(module.sdkReactor()) {
    mDiscovery.addObserver(this);
}

XmppAccountImpl::~XmppAccountImpl() {
    // Tasks that are still posted hold the account through weak_from_this() and find it gone. What
    // endSession() itself posts keeps just the stream alive, not this object.
    endSession();
}

// ---- What others are told

void XmppAccountImpl::report(Status::Status status, XmppAccountErrorCode code) {
    Status event;
    event.accountStatus = status;
    event.errorCode = code;
    event.errorText = textOf(code);
    // TLS details go along where a handshake may have just taken place. mTlsInfo is cleared in
    // openStream(), so a failure does not show the details of an earlier stream.
    if (status == Status::Status_Connected || status == Status::Status_Failure) {
        event.tlsInfo = mTlsInfo;
    }
    // After endSession() there is no stream, so Disconnected and most failures carry no remote
    // address. Whoever wants it in the event has to report before ending the session.
    if (mStream) event.remote = mStream->remote();
    mModule.fireEvent({}, "XmppAccountHandler::onAccountStatusChanged",
                      &XmppAccountHandler::onAccountStatusChanged, mHandle, mHandle, event);
}

void XmppAccountImpl::fireError(const orv::string& text) {
    LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT, "Firing XmppAccountImpl error: " << text);
    // With no handler for this account the error goes to the phone instead. connect() relies on
    // this when it reports that the handler is missing.
    if (!mModule.hasHandler(mHandle)) {
        return mModule.getPhone()->fireError("XmppAccountInterface", text);
    }
    mModule.fireEvent({}, "XmppAccountHandler::onError", &XmppAccountHandler::onError, mHandle,
                      mHandle, ErrorEvent{text, {}});
}

void XmppAccountImpl::fireErrorCode(XmppAccountErrorCode code) {
    mModule.fireEvent({}, "XmppAccountHandler::onError", &XmppAccountHandler::onError, mHandle,
                      mHandle, ErrorEvent{textOf(code), code});
}

// Runs over a copy, because an observer may register or unregister others from within the call,
// which would invalidate iterators into mObservers. One that is added meanwhile is not told in
// this round; registerAccountObserver() brings it up to date by itself.
template <typename Method>
void XmppAccountImpl::tellObservers(Method method) {
    for (XmppAccountObserver* observer : std::vector(mObservers)) {
        // One that was told before may have taken it away.
        if (std::count(mObservers.begin(), mObservers.end(), observer)) (observer->*method)(*this);
    }
}

// The reverse order is for endings: an observer registered later, which may build on an earlier
// one, lets go first. It checks for removed observers in the same way as tellObservers().
template <typename Method>
void XmppAccountImpl::tellObserversLastFirst(Method method) {
    std::vector<XmppAccountObserver*> observers(mObservers.rbegin(), mObservers.rend());
    for (XmppAccountObserver* observer : observers) {
        if (std::count(mObservers.begin(), mObservers.end(), observer)) (observer->*method)(*this);
    }
}

void XmppAccountImpl::registerAccountObserver(XmppAccountObserver* observer) {
    mObservers.push_back(observer);
    // An observer that comes late is told what it has missed, in the order in which the others
    // heard it, so it need not ask for the state on its own.
    if (mStream) observer->onWillConnect(*this);
    if (isConnected()) observer->onDidConnect(*this);
}

void XmppAccountImpl::unregisterAccountObserver(XmppAccountObserver* observer) {
    std::erase(mObservers, observer);
}

// ---- What decides whether to connect

void XmppAccountImpl::applySettings() {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "applySettings");
    // Completes a farewell that is still waiting for its acknowledgement. Otherwise its timer
    // would fire later and end the session that the new settings have started.
    leave();
    // Both comparisons have to be made before mSettings is overwritten. kNeedsRestart has to cover
    // the user name and the domain, since the branch for another user sits inside the one for a
    // restart.
    const bool isOther = !isSameIn(kNeedsRestart, mSettings, mPendingSettings);
    const auto userOf = [](const XmppAccountSettings& settings) {
        return Xmpp::Jid(settings.username.view(), settings.domain.view());
    };
    const bool isOtherUser = userOf(mSettings) != userOf(mPendingSettings);
    mSettings = mPendingSettings;
    if (isOther) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "reset session data due to applySettings");
        mRetries = 0;
        // A success with the old settings says nothing about the new ones. With this cleared, a
        // refused login stops the retries instead of being taken for a fault of the server.
        mHasSucceeded = false;
        mBoundResource.clear();
        mSeeOtherHost.clear();
        mRedirects = 0;
        // Reconnects after kFirstDelayMs. A restricted account gets the new settings too, but
        // waits for removeRestriction() to connect with them.
        if (isEnabled()) disconnect(true);
        if (isOtherUser) {
            mRoster.forget();
            tellObservers(&XmppAccountObserver::onUserChanged);
        }
    } else if (mStream) {
        tellObservers(&XmppAccountObserver::onSettingsChanged);
    }
    mModule.accountConfigured(*this);
}

void XmppAccountImpl::addRestriction(XmppAccountRestriction restriction) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountImpl::addRestriction: handle=" << mHandle
                                                      << " restriction=" << nameOf(restriction));
    // Has to be read before the insertion. A network that goes while the account is already
    // restricted ends nothing a second time.
    const bool wasFree = mRestrictions.empty();
    mRestrictions.insert(restriction);
    // While a session waits to be resumed, a network that goes changes nothing.
    const bool isOver =
        restriction == UserDisabledRestriction || (wasFree && mState != State::Resuming);
    if (!isOver) return;
    mIsLeaving = true;
    // Waiting makes sense when the user disables the account, since the line still works. When the
    // network has gone, no acknowledgement could arrive any more.
    const bool canWait = restriction == UserDisabledRestriction && mState == State::Connected;
    canWait && mStream->isAnyWaiting() ? awaitLastAcknowledgement() : leave();
}

/// A message that arrives shall not be told as lost.
void XmppAccountImpl::awaitLastAcknowledgement() {
    // After this second the account leaves, acknowledged or not. onStreamAcknowledged() ends the
    // wait earlier once nothing is outstanding.
    constexpr std::uint64_t kPatienceMs = 1000;
    mStream->requestAcknowledgement();
    arm(mFarewellTimer, Farewell, kPatienceMs);
}

/// Also before that, when something else is wanted of the account.
void XmppAccountImpl::leave() {
    // Clears the flag and acts on it just once, so callers may call this without asking first, and
    // onAccountDisabled is fired once for each departure however many paths lead here.
    if (!std::exchange(mIsLeaving, false)) return;
    mFarewellTimer.cancel();
    disconnect(false);
    mModule.fireEvent({}, "XmppAccountHandlerInternal::onAccountDisabled",
                      &XmppAccountHandlerInternal::onAccountDisabled, mHandle, mHandle,
                      XmppAccountDisabledEvent{});
}

void XmppAccountImpl::leaveAddresses(const orv::vector<orv::string>& addresses) {
    if (std::find(addresses.begin(), addresses.end(), mLocalInterface) != addresses.end()) {
        // With the address forgotten, the plain comparison in removeRestriction() cannot match,
        // even if the network comes back with that same address: connections bound to it did not
        // survive its removal.
        mLocalInterface = {};
    }
}

void XmppAccountImpl::removeRestriction(XmppAccountRestriction restriction) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountImpl::removeRestriction: handle=" << mHandle
                                                         << " restriction=" << nameOf(restriction));
    // When the user enables the account during a farewell, the old session is ended in full first.
    // The lines below then find no stream and start anew.
    leave();
    mRestrictions.erase(restriction);
    mRetries = 0;
    if (restriction == UserDisabledRestriction) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "reset session data due to user intervention");
        mModule.fireEvent({}, "XmppAccountHandlerInternal::onAccountEnabled",
                          &XmppAccountHandlerInternal::onAccountEnabled, mHandle, mHandle,
                          XmppAccountEnabledEvent{mSettings});
        // Without a session to continue, the next login does not ask for the old resource.
        if (!mStream) mBoundResource.clear();
    }
    if (!isEnabled()) return;
    // Enabled once more, it goes on with what it does.
    if (restriction == UserDisabledRestriction && mStream) return;
    // The session is still held, so nothing is torn down. connect() returned quietly while the
    // network was away and left no timer for another try, so one has to be set here.
    if (mState == State::Resuming) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Trying to resume stream after network restriction removed");
        return scheduleConnect(kFirstDelayMs);
    }
    // Asks the system which local address would now lead to the server. If it is the one in use,
    // or its successor, the line is kept but tested by proveLine(); if it is another one or none,
    // the session is closed and opened again.
    if (mState == State::Connected) {
        const orv::string preferred =
            IpHelpers::getPreferredLocalIpAddress(mStream->remoteAddress());
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "target: " << mStream->remoteAddress() << ", preferred interface: " << preferred
                          << ", old interface: " << mLocalInterface);
        // None: no way leads there any more, as from IPv4 to a network with IPv6 alone.
        const bool isSame = !preferred.empty() && (preferred.view() == mLocalInterface.view() ||
                                                   isSuccessor(preferred, mLocalInterface));
        if (isSame) {
            LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Network interface switch is not required");
            return proveLine();
        }
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Network interface switch to " << preferred << " from " << mLocalInterface);
    } else if (restriction == NetworkRestriction) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Not yet connected hence reconnection is enforced");
    }
    // A stream that is half open may hang on the old network, so it is replaced, not waited for.
    mStream ? disconnect(true) : scheduleConnect(kFirstDelayMs);
}

// ---- Connecting

void XmppAccountImpl::arm(resip::DeadlineTimer& timer, Timer id, std::uint64_t ms) {
    // Delays are reckoned in 64 bits, since seconds from the settings are multiplied by 1000, but
    // the timer takes 32. Longer ones are cut to 2147483647 ms, about 24.8 days, instead of
    // wrapping round to something short.
    constexpr std::uint64_t kLongest = 0x7FFFFFFF;
    timer.expires_from_now(static_cast<std::uint32_t>(std::min(ms, kLongest)));
    timer.async_wait(this, id, nullptr);
}

void XmppAccountImpl::scheduleConnect(std::uint64_t delayMs) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "Reconnect: handle=" << mHandle << " timeout=" << delayMs << "ms");
    // Resuming has to survive here, because connect() reads it to tell whether it should continue
    // the old stream or build a new one.
    if (mState != State::Resuming) mState = State::Waiting;
    ++mRetries;
    arm(mConnectTimer, Reconnect, delayMs);
}

std::uint64_t XmppAccountImpl::randomDelay() const {
    // Widened before the multiplication, so that a large interval does not overflow. An interval
    // of 10 gives 0 to 9999 ms, and 0 gives no delay and avoids a division by zero.
    const std::uint64_t most = std::uint64_t{mSettings.connectRandomInterval} * 1000;
    return most ? resip::Random::getCryptoRandom() % most : 0;
}

void XmppAccountImpl::onTimer(unsigned short id, void*) {
    switch (id) {
        case KeepAlive:
            mRedirects = 0;  // a session that lasts
            return keepAlive();
        case Reconnect:
            return connect();
        case ResumptionWindow:
            return giveUpResuming();
        case UnrequestedAck:
            return checkUnrequestedAck();
        case Unheard:
            // The application has not worked off its queue in time. Everything handled so far is
            // acknowledged anyway, so that the server does not end the line.
            return mStream->acknowledge(mStream->handled());
        case Doubt:
            // With stream management the server had to acknowledge what keepAlive() asked, so
            // silence means the line is dead. Breaking it leads to handleEnd(), where the session
            // may be resumed.
            if (mStream->session()) return mStream->breakLine();
            mIsLineDoubted = false;  // nothing could prove it
            return;
        case Farewell:
            return leave();
    }
}

void XmppAccountImpl::connect() {
    if (!mRestrictions.empty()) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "connect(): some restriction is in effect");
        // The window timer goes on running. Either removeRestriction() schedules another try or
        // giveUpResuming() ends the session.
        if (mState == State::Resuming) return;  // until the network is back, or the time is over
        mState = State::Off;
        return fireError("Restricted network");
    }
    if (!mModule.hasHandler(mHandle)) {
        LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT, "connect(): mAppHandler not set");
        mState = State::Off;
        return fireError(textOf(NoHandlerSet));
    }
    const bool isResuming = mState == State::Resuming;
    // A session can be resumed where it was begun, so mHost and mPort stay as they are. Calling
    // chooseServer() would also use up an entry of mSeeOtherHost.
    if (!isResuming) chooseServer();
    Xmpp::StreamSettings settings;
    try {
        // Setting up TLS may throw. That is treated as a fault in the settings, so no retry is
        // scheduled.
        settings = streamSettings();
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT,
               "Error initializing TLS handler for XMPP: " << error.what());
        return giveUp(TlsFailed);
    }
    if (!settings.address) {
        // People type their whole address as the user name, and then see it here twice.
        fireError("\"" + mSettings.username + "@" + mSettings.domain + "\" is no XMPP address");
        return giveUp(HostNotFound);
    }
    if (isResuming) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "resumetGlooxClient: jid: " << settings.address.bare());
        // The window must not close while a try is under way. If the try fails, waitToResume()
        // compares the clock with mResumeUntil and sets the timer again for what is left.
        mWindowTimer.cancel();
        return mStream->connect(settings);
    }
    mState = State::Connecting;
    report(Status::Status_Connecting);
    openStream(settings);
}

/// What is wrong is in the settings.
void XmppAccountImpl::giveUp(XmppAccountErrorCode code) {
    // Has to come before the state is set, because endSession() leaves it at Off. No timer is
    // started after this: the account stays Failed until its settings or restrictions change.
    endSession();
    mState = State::Failed;
    report(Status::Status_Failure, code);
}

// Everything that listens to the stream is attached before connect() is called at the end, so that
// no stanza arrives without its receiver. Observers come last and find the account's own parts in
// place.
void XmppAccountImpl::openStream(const Xmpp::StreamSettings& settings) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountSettings mHandle=" << mHandle << ": " << forLog(mSettings));
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "startGlooxClient: jid: " << settings.address.bare());
    logResource(mSettings, mBoundResource);
    mTlsInfo = {};
    Xmpp::StreamOwner& self = *this;
    mStream = std::make_shared<Xmpp::Stream>(mModule.sdkReactor(), self);
    mOwnDisco = std::make_unique<Xmpp::OwnDiscoInfo>(
        *mStream,
        Xmpp::DiscoInfo::Identity{std::string(mSettings.identityCategory),
                                  std::string(mSettings.identityType), ""},
        Xmpp::OwnDiscoInfo::Software{std::string(mSettings.softwareName),
                                     std::string(mSettings.softwareVersion),
                                     std::string(mSettings.softwareOS)});
    mPrivacy = std::make_unique<XmppPrivacyImpl>(
        *mStream, [this](const std::string& text) { fireError(text); });
    setOwnPresence(mSettings.publishInitialPresenceAsAvailable ? XmppRoster::PresenceType_Available
                                                               : XmppRoster::PresenceType_None,
                   {});
    serveEntityTime();
    mRoster.attach(*mStream);
    contradictGoodbye();
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountImpl::startGlooxClient(): trigger performWillConnectTask");
    tellObservers(&XmppAccountObserver::onWillConnect);
    mStream->connect(settings);
}

void XmppAccountImpl::chooseServer() {
    // Starts from nothing each time, and later sources override earlier ones: the port in the
    // settings, then the proxy, then the next host the server has named. An empty host in the end
    // means that no server was named explicitly.
    mHost.clear();
    mPort = static_cast<int>(mSettings.port);
    takeServer(std::string(mSettings.proxy));
    const auto end = mSeeOtherHost.find(';');
    takeServer(mSeeOtherHost.substr(0, end));
    // Each call uses up one entry. From "a;b:5223" this try takes a and leaves "b:5223" for the
    // next one; after the last entry the text is empty.
    mSeeOtherHost = end == std::string::npos ? "" : mSeeOtherHost.substr(end + 1);
}

/// "host", "host:5223", "[2001:db8::1]:5223" or "2001:db8::1".
void XmppAccountImpl::takeServer(const std::string& server) {
    // Colons inside brackets belong to the address, so the search begins at the bracket. In
    // "[2001:db8::1]:5223" it starts at index 12 and finds the colon at 13.
    const auto bracket = server.find(']');
    const auto colon = server.find(':', bracket == std::string::npos ? 0 : bracket);
    // A port is assumed only if no second colon follows. "host:5223" has one; "2001:db8::1" has
    // its first colon at 4 and others after it, so the whole text is the host.
    const bool hasPort =
        colon != std::string::npos && server.find(':', colon + 1) == std::string::npos;
    const std::string host = server.substr(0, hasPort ? colon : std::string::npos);
    // An empty text changes nothing, so chooseServer() may call this without checking whether a
    // proxy or another host exists.
    if (host.empty()) return;
    mHost = bracket == std::string::npos ? host : host.substr(1, bracket - 1);
    const int port = hasPort ? std::atoi(server.c_str() + colon + 1) : 0;
    // Without a port, or with one outside 1 to 65535, the port chosen before stays. atoi() gives 0
    // for text that is no number, which falls under the same rule.
    if (port > 0 && port <= 0xFFFF) mPort = port;
}

Xmpp::StreamSettings XmppAccountImpl::streamSettings() {
    Xmpp::StreamSettings settings;
    // Asking again for the resource bound last time keeps the full address the same across a
    // reconnection. mBoundResource is cleared where that is not wanted, as after a conflict.
    const std::string resource =
        mSettings.resource.empty() ? mBoundResource : std::string(mSettings.resource);
    settings.address = Xmpp::Jid(mSettings.username.view(), mSettings.domain.view(), resource);
    settings.password = std::string(mSettings.password);
    settings.scramKeys = mScramKeys;
    settings.host = mHost;
    settings.port = mPort;
    settings.ipVersion = mSettings.ipVersion;
    settings.connectTimeoutSeconds = mSettings.connectTimeOut;
    settings.dns = Utils::dnsSettingsOf(mSettings.nameServers, mSettings.additionalNameServers);
    settings.compress = mSettings.enableCompression;
    settings.manage = mSettings.enableStreamManagement;
    settings.resume = mSettings.enableStreamResumption;
    settings.maxResumeSeconds = mSettings.maxStreamResumptionTimeout;
    settings.logStanzas = mSettings.logXmppStanzas;
    settings.logTlsSessions = mSettings.logTlsEncryptionKey;

    const SslCipherOptions options = mModule.getPhone()->sslCipherOptions();
    // The account's own version wins; the phone's option steps in for the default. The cipher
    // suite below is chosen by the same rule.
    const int version = mSettings.sslVersion == SipAccount::TLS_DEFAULT
                            ? static_cast<int>(options.getTLSVersion(SslCipherUsage_XMPP))
                            : static_cast<int>(mSettings.sslVersion);
    // In this case settings.security stays as it was constructed, and the module is not asked for
    // a TLS context.
    if (version == SipAccount::SSL_NONE) {
        LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT, "SSL/TLS is disabled");
    } else {
        settings.security =
            mModule.security(versionOf(version), mSettings.cipherSuite.empty()
                                                     ? options.getCiphers(SslCipherUsage_XMPP)
                                                     : mSettings.cipherSuite);
    }
    return settings;
}

bool XmppAccountImpl::onCertificate(resip::TlsConnectionInfo& info) {
    // mTlsInfo is handed over too; it is what report() later sends along with Connected and
    // Failure.
    return acceptsCertificate(mSettings, info, mTlsInfo);
}

void XmppAccountImpl::onStreamReady(bool isResumed) {
    // A resumed session still has its resource, roster and presence, so none of them is asked for
    // or sent again.
    if (isResumed) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "stream resumed: handle=" << mHandle);
        return connected(Status::Status_Resumed);
    }
    mBoundResource = mStream->address().resource();
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Resource binding: " << mBoundResource);
    if (mSettings.enableStreamManagement && mStream->offers("sm", "urn:xmpp:sm:3")) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "stream management enable " << (mStream->session() ? "succeeded" : "failed")
                                           << ": handle=" << mHandle);
    }
    // The first presence makes contacts answer with theirs, so they have to be known by then.
    mRoster.fetch([this] {
        if (!mStream->isReady()) return;  // it is the stream's end that has answered
        sendPresence();
        connected(Status::Status_Connected);
    });
    waitToKeepAlive();  // the server may hang before it answers
}

void XmppAccountImpl::connected(Status::Status status) {
    // Set before keepAlive() is called below, which would otherwise believe that the roster is
    // still being waited for and expect an answer even to a blank.
    mState = State::Connected;
    mRetries = 0;
    mRefusals = 0;
    mHasSucceeded = true;
    mWindowTimer.cancel();
    mConnectTimer.cancel();
    mResumeUntil = 0;
    // Remembered so that removeRestriction() can tell whether the way to the server has changed.
    mLocalInterface = IpHelpers::getPreferredLocalIpAddress(mStream->remoteAddress());
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Connected: handle=" << mHandle);
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "Connected to " << mStream->remote() << " via network interface " << mLocalInterface);
    keepAlive();
    checkUnrequestedAck();
    if (mIsInactive) setInactive(true);  // servers forget it with the line
    // Observers are not told of a resumption: for them the session never ended, and a second
    // onDidConnect would make them set up twice.
    if (status == Status::Status_Connected) {
        mDiscovery.start(*mStream);
        tellObservers(&XmppAccountObserver::onDidConnect);
    }
    report(status);
}

// ---- The end of a connection

void XmppAccountImpl::onStreamAcknowledged() {
    // An acknowledgement shows that the line works in both directions, so the doubt raised by
    // proveLine() is settled.
    mDoubtTimer.cancel();
    mIsLineDoubted = false;
    tellObservers(&XmppAccountObserver::onStreamManagementAck);
    if (!mIsLeaving) return;
    // What was sent since the question, as an answer to a peer, needs another one.
    if (mStream->isAnyWaiting()) return mStream->requestAcknowledgement();
    arm(mFarewellTimer, Farewell, 0);  // later: the stream is in the middle of something
}

void XmppAccountImpl::onStreamEnded(const Xmpp::StreamEnd& end) {
    // The stream is still in the middle of something.
    mModule.post([weak = weak_from_this(), stream = std::weak_ptr(mStream), end] {
        const auto self = weak.lock();
        if (self && self->mStream && self->mStream == stream.lock()) self->handleEnd(end);
    });
}

bool XmppAccountImpl::canResume(const Xmpp::StreamEnd& end) const {
    const Xmpp::Stream::Session* const session = mStream->session();
    // Without a session that the server agreed to keep, there is nothing to return to, whatever
    // the reason for the end.
    if (!session || !session->isResumable || !isConnected()) return false;
    switch (end.reason) {
        case Reason::IoError:
            return true;
        case Reason::DnsError:
        case Reason::ConnectionRefused:
            return mState == State::Resuming;  // the server is on its way back, perhaps
        default:
            // This one stream error is treated like a lost line. After the others the session
            // counts as gone.
            return end.condition == "policy-violation";
    }
}

void XmppAccountImpl::handleEnd(const Xmpp::StreamEnd& end) {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "Disconnected: handle=" << mHandle << " gloox error=" << end);
    // The line broke during a farewell. The account was going to leave anyway, so nothing is
    // resumed or retried.
    if (mIsLeaving) return leave();
    mKeepAliveTimer.cancel();
    mAckTimer.cancel();
    mDoubtTimer.cancel();
    const bool wasDoubted = std::exchange(mIsLineDoubted, false);
    // Has to be found out before endSession(), which resets the state and gives up the stream that
    // holds the session.
    const bool resumes = canResume(end);
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountImpl::startPostDisconnectSequence: mHandle="
               << mHandle << " mResume=" << resumes << " gloox::error= " << end
               << " error=" << codeOf(end.reason) << " streamError=" << end.condition);
    if (resumes) {
        waitToResume(codeOf(end.reason));
    } else {
        endSession();
        fail(end);
    }
    // It is ours alone that has died: the server is not overrun by all who come back.
    const bool triesAgain = mState == State::Resuming || mState == State::Waiting;
    // Schedules once more, now with two seconds, in place of the 5 s or longer with a random share
    // that the branches above have chosen.
    if (wasDoubted && triesAgain) scheduleConnect(kFirstDelayMs);
}

void XmppAccountImpl::waitToResume(XmppAccountErrorCode code) {
    const auto now = resip::Clock::monoMs();
    // The window opens at the first loss and later failures do not extend it. If the server allows
    // 900 s, it is cut to 600; a try that fails 200 s after the loss leaves 400 s.
    if (mState != State::Resuming) {
        const int seconds =
            std::clamp(mStream->session()->maxSeconds, 0, kLongestResumptionSeconds);
        mResumeUntil = now + static_cast<std::uint64_t>(seconds) * 1000;
        mState = State::Resuming;
    }
    if (now >= mResumeUntil) return giveUpResuming();
    arm(mWindowTimer, ResumptionWindow, mResumeUntil - now);
    // Tries within the window keep an even pace of 5 s plus the random share. They do not lengthen
    // the pauses that follow if the session is lost in the end.
    mRetries = 0;
    scheduleConnect(kRetryStepMs + randomDelay());
    report(Status::Status_Resuming, code);
}

void XmppAccountImpl::giveUpResuming() {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "The session is too old to be resumed");
    endSession();
    // Under a restriction the state stays Off, and removeRestriction() starts the next connection.
    if (mRestrictions.empty()) scheduleConnect(kRetryStepMs + randomDelay());
    report(Status::Status_Failure, NotConnected);
}

void XmppAccountImpl::fail(const Xmpp::StreamEnd& end) {
    logReason(mHandle, end);
    const XmppAccountErrorCode code = codeOf(end.reason);
    // Also has side effects: it may clear the bound resource, store another host or count a
    // redirect. Ask it just once for each end.
    const NextTry next = nextTryAfter(end);
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "Reconnection shall " << (next == NextTry::Never ? "not " : "")
                                 << "proceed after disconnection with error=" << code);
    if (next == NextTry::Never) {
        mState = State::Failed;
    } else {
        const auto pauseMs = next == NextTry::MuchLater
                                 ? kPauseAfterRefusalMs << std::min(mRefusals++, kMostDoublings)
                                 : std::min(mRetries + 1, kMostSteps) * kRetryStepMs;
        // The random share is left out for a try at once, since the server has just answered or
        // has sent us elsewhere.
        scheduleConnect(next == NextTry::AtOnce ? 0 : pauseMs + randomDelay());
    }
    report(Status::Status_Failure, code);
}

XmppAccountImpl::NextTry XmppAccountImpl::nextTryAfter(const Xmpp::StreamEnd& end) {
    switch (end.reason) {
        case Reason::TlsFailed:
        case Reason::CompressionFailed:
        case Reason::NoLoginMethod:
            // What has worked will work again, once the server has a valid certificate.
            return mHasSucceeded ? NextTry::Later : NextTry::Never;
        case Reason::LoginRefused:
            // A server whose database is away calls every password wrong.
            return mHasSucceeded ? NextTry::MuchLater : NextTry::Never;
        case Reason::BindRefused:
            // With no resource in the settings, the next login goes without one and does not run
            // into the same refusal.
            mBoundResource.clear();
            return mSettings.fallbackOnResourceConflict ? NextTry::Later : NextTry::Never;
        case Reason::ResumeRefused:
            return NextTry::AtOnce;  // the server is there, and we have waited for it already
        case Reason::StreamError:
            if (end.condition == "see-other-host" && mSettings.enableSeeOtherHost) {
                return nextTryAt(end.text);
            }
            return end.condition == "conflict" ? nextTryAfterConflict() : NextTry::Later;
        default:
            // A host named by the server could not be reached, but others from its list are left.
            // After "a;b", when a fails, b is tried without a pause.
            return !mSeeOtherHost.empty() && mRedirects <= kMostRedirects ? NextTry::AtOnce
                                                                          : NextTry::Later;
    }
}

XmppAccountImpl::NextTry XmppAccountImpl::nextTryAt(const std::string& otherHost) {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "Reconnect immediately with see-other-host: " << otherHost);
    mSeeOtherHost = otherHost;
    // The first three redirects are followed at once; the fourth has to wait like a failure. Its
    // host is kept and used after the pause. onTimer() resets the count when a session lasts until
    // its first keep-alive.
    const bool isAtOnce = !otherHost.empty() && ++mRedirects <= kMostRedirects;
    return isAtOnce ? NextTry::AtOnce : NextTry::Later;
}

/// Two clients that take the resource from each other would never end.
XmppAccountImpl::NextTry XmppAccountImpl::nextTryAfterConflict() {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Resource conflict while connected");
    mBoundResource.clear();
    // A retry makes sense when the server may choose another resource. With a fixed one in the
    // settings, the account would push out the client that has just replaced it.
    if (mSettings.resource.empty() && mSettings.fallbackOnResourceConflict) return NextTry::Later;
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "Reconnection will not be attempted to avoid circular kicking - resource in settings: "
               << mSettings.resource << ", fallback: " << mSettings.fallbackOnResourceConflict);
    return NextTry::Never;
}

void XmppAccountImpl::disconnect(bool reconnect) {
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccount disconnect with reconnect=" << reconnect);
    // The order matters to listeners: Disconnecting and onWillDisconnect come while the stream
    // still exists, so an observer can send a last stanza; Disconnected follows when everything is
    // gone.
    report(Status::Status_Disconnecting);
    if (isConnected()) tellObserversLastFirst(&XmppAccountObserver::onWillDisconnect);
    if (mStream) {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT, "Disconnected locally: handle=" << mHandle);
    }
    endSession();
    mConnectTimer.cancel();
    report(Status::Status_Disconnected);
    if (reconnect) scheduleConnect(kFirstDelayMs);
}

void XmppAccountImpl::endSession() {
    // Does not touch mConnectTimer: callers that want no further try cancel it themselves, as
    // disconnect() and destroy() do, and others schedule one afterwards.
    mState = State::Off;
    mKeepAliveTimer.cancel();
    mAckTimer.cancel();
    mUnheardTimer.cancel();
    mWindowTimer.cancel();
    mDoubtTimer.cancel();
    mIsLineDoubted = false;
    mDiscovery.reset();  // before its questions are answered by their end
    // Everything above also applies without a stream, so this may be called in any state and more
    // than once.
    if (!mStream) return;
    logStatistics();
    // Zero means that no acknowledgement is waiting for the application. Otherwise none is sent
    // here, as the application may not have heard of those stanzas yet.
    if (std::exchange(mAnswerAt, 0) == 0) mStream->acknowledge(mStream->handled());
    mStream->close();
    // Told after the stream is closed but before the roster and the other parts are taken off it,
    // while mStream still points to it.
    tellObserversLastFirst(&XmppAccountObserver::onDidDisconnect);
    mRoster.detach();
    mServed.clear();
    mPrivacy.reset();
    mOwnDisco.reset();
    mLocalInterface = {};
    mAcknowledged = 0;
    // These belong to the stream's own counters. Carried over, an old question would make the next
    // server look silent from the start.
    mBytesHeard = mAskedAt = 0;
    // The task does nothing but hold the last reference, so the stream is destroyed after the
    // present call has returned and not beneath its own feet.
    mModule.post(
        [stream = std::exchange(mStream, nullptr)] {});  // somebody may have come here out of it
}

void XmppAccountImpl::logStatistics() const {
    const Xmpp::Stream::Statistics statistics = mStream->statistics();
    LOG_AT(
        Debug, LogSubsystem::XMPP_ACCOUNT,
        std::boolalpha << "I/O stats: in=" << statistics.bytesIn << ", out=" << statistics.bytesOut
                       << ", encryption=" << statistics.isEncrypted
                       << ", compression=" << statistics.isCompressed << ", retries=" << mRetries);
}

void XmppAccountImpl::destroy() {
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "XmppAccountImpl::destroy(): " << this << " handle=" << mHandle
                                          << " username=" << mSettings.username);
    // Finishes a pending farewell, which also disconnects; the next line then finds no stream and
    // does not report a second disconnection. Destroyed is reported last, after the observers have
    // let go.
    leave();
    if (mStream) disconnect(false);
    mConnectTimer.cancel();
    tellObserversLastFirst(&XmppAccountObserver::onDestroy);
    report(Status::Status_Destroyed);
}

// ---- While it is connected

void XmppAccountImpl::keepAlive() {
    if (!mStream || !mStream->isReady()) return;
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "Settings:usePingKeepAlive=" << mSettings.usePingKeepAlive
                                        << ", keepAliveTime=" << mSettings.keepAliveTime);
    if (isServerSilent()) return breakSilentLine();
    const bool pings = mSettings.usePingKeepAlive && mDiscovery.serverHas("urn:xmpp:ping");
    if (pings) {
        Xmpp::Element ping("iq");
        // The answer is of no interest in itself. Any bytes that arrive count as a sign of life in
        // isServerSilent().
        ping.set("type", "get").set("to", mStream->address().domain());
        mStream->ask(std::move(ping.add(Xmpp::Element("ping", "urn:xmpp:ping"))),
                     [](const Xmpp::Element&) {});
    } else {
        mStream->sendBlank();
    }
    mStream->requestAcknowledgement();
    const bool asksForRoster = mState != State::Connected;
    // Silence is measured only if something was sent that the server has to answer: a ping, the
    // roster query or a request for acknowledgement. A blank alone gets no reply. An earlier time
    // is kept, so that repeated questions do not push the limit away.
    if (!mAskedAt && (pings || asksForRoster || mStream->session())) {
        mAskedAt = resip::Clock::monoMs();
    }
    waitToKeepAlive();
}

/// After a pause, or on another way out, the line may be dead, and nobody tells.
void XmppAccountImpl::proveLine() {
    constexpr std::chrono::seconds kEarlier{10};  // than silence is noticed otherwise
    // The question is asked at once, and the answer has less time than usual. If patience() were
    // 60 s, the line would be broken after 50. onStreamAcknowledged() calls this off.
    mIsLineDoubted = true;
    arm(mDoubtTimer, Doubt, static_cast<std::uint64_t>((mStream->patience() - kEarlier).count()));
    keepAlive();
}

void XmppAccountImpl::waitToKeepAlive() {
    constexpr std::uint64_t kShortestMs = 3000;
    const std::uint64_t ms = std::uint64_t{mSettings.keepAliveTime} * 1000;
    // A time of 0 in the settings does not switch the check off; it falls back to 3 s, since the
    // chain of timers also watches for a silent server.
    arm(mKeepAliveTimer, KeepAlive, ms ? ms : kShortestMs);
}

/// A server can hang while its system still answers for it.
bool XmppAccountImpl::isServerSilent() {
    const std::uint64_t heard = mStream->statistics().bytesIn;
    // Any change in the byte count since the last look cancels the open question. Calling this has
    // an effect, therefore: it updates mBytesHeard, and keepAlive() relies on that before it asks
    // again.
    if (std::exchange(mBytesHeard, heard) != heard) mAskedAt = 0;
    const auto longest = static_cast<std::uint64_t>(mStream->patience().count());
    return mAskedAt && resip::Clock::monoMs() >= mAskedAt + longest;
}

void XmppAccountImpl::breakSilentLine() {
    // What came while this thread was held up waits behind the timer that called us.
    mModule.post([weak = weak_from_this(), stream = std::weak_ptr(mStream)] {
        const auto self = weak.lock();
        if (!self || !self->mStream || self->mStream != stream.lock()) return;
        // Looks again after the tasks queued earlier have run. If bytes were read meanwhile, the
        // line lives and the usual rhythm goes on.
        if (!self->isServerSilent()) return self->keepAlive();
        LOG_AT(Warning, LogSubsystem::XMPP_ACCOUNT,
               "The server is silent: handle=" << self->mHandle);
        self->mStream->breakLine();
    });
}

/// The server forgets what is acknowledged, so the application hears of it first: it may end
/// before.
void XmppAccountImpl::acknowledgeWhenHeard() {
    resip::Reactor* const worker = mModule.sdkReactor();
    const auto answer = [self = weak_from_this(), stream = std::weak_ptr(mStream),
                         stanzas = mStream->handled()] {
        const auto account = self.lock();
        const auto asked = stream.lock();
        if (!account || !asked) return;
        account->mUnheardTimer.cancel();
        account->mAnswerAt = 0;
        asked->acknowledge(stanzas);
    };
    // The answer goes through the application's queue, behind the events already there, and then
    // back to the reactor, where the stream may be used. When it returns, the application has
    // taken those earlier events out.
    mModule.callbackFifo()->post(resip::makeStaticReadCallback(
        [=] { worker->post(resip::makeStaticReadCallback(answer)); }));
    // Some applications do not listen for long, and servers end a line that does not answer.
    constexpr std::uint64_t kPatienceMs = 30'000;
    const std::uint64_t now = resip::Clock::monoMs();
    // A deadline is already running and is not moved. Otherwise an application that never listens
    // would postpone it with each new check, and the server would wait without end.
    if (now < mAnswerAt) return;
    mAnswerAt = now + kPatienceMs;
    arm(mUnheardTimer, Unheard, kPatienceMs);
}

void XmppAccountImpl::checkUnrequestedAck() {
    const std::uint64_t interval = mSettings.unrequestedAckSendIntervalSec;
    if (mState != State::Connected) return;
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "Settings:unrequestedAckSendIntervalSec=" << interval);
    // Returning without a timer ends the chain. connected() starts it again after the next login
    // or resumption.
    if (!interval || !mSettings.enableStreamManagement) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "No unrequested ACK handling configured");
        return;
    }
    const std::uint32_t stanzas = mStream->statistics().stanzasIn;
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "Stanza's received: " << stanzas);
    // Nothing is sent when no stanza has come since the last check, though the timer goes on. The
    // count kept here is of stanzas seen by this check, not of those the server has been told
    // about.
    if (stanzas != mAcknowledged) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "Sending unrequested ACK");
        acknowledgeWhenHeard();
    }
    mAcknowledged = stanzas;
    arm(mAckTimer, UnrequestedAck, interval * 1000);
}

}  // namespace XmppAccount
}  // namespace Orvane
