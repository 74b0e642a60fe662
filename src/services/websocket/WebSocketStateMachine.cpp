/*
 * Keeps a client's WebSocket to a service going: it dials, logs in where that is required, watches
 * for silence, and after a loss waits and dials again. The work hangs on the state changes:
 * `enter` starts what a state needs, and `exit` stops the one timer that login, silence and retry
 * share. News from a connection comes through Ear and is compared with mConnection, so a line that
 * was hung up no longer counts as the current one. Listeners hear the messages and answer through
 * sendCommand, which works before the login is done only from inside the login callbacks. The
 * machine itself takes no locks and belongs on the thread of its context; the TLS contexts are
 * shared between machines behind a mutex.
 */
#include "WebSocketStateMachine.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <map>
#include <mutex>
#include <tuple>

#include "WebSocketRecords.h"
#include "base/Random.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "reactor/BackgroundManager.h"
#include "security/ChainCheck.h"
#include "security/XWinSecurity.h"

namespace Orvane::WebSocket {
namespace {

constexpr std::chrono::seconds kLoginPatience{30};
/// Somebody may choose his words anew each time.
constexpr std::size_t kMostComplaints = 10;
/// RFC 6455, 7.4.1. Whoever asks for the same again gets the same again.
constexpr std::uint16_t kMessageTooBig = 1009;

/// Lines with the same settings share one TLS context, which is large; they only read it, on
/// whatever thread. The public keys do not count: each line judges its server by its own.
std::shared_ptr<resip::BaseSecurity> findSecurity(const WebSocketSettings& settings) {
    using resip::XWinSecurity;
    const resip::Data folder(settings.certStorageFileSystemPath.view());
    // Remains the choice when no folder is given, whatever the load type says.
    std::uint16_t sources = XWinSecurity::FromSystem;
    if (!folder.empty() && settings.certStorageLoadType == CertStorageLoadType_Folder) {
        sources = XWinSecurity::FromFolder;
    } else if (!folder.empty() && settings.certStorageLoadType == CertStorageLoadType_Both) {
        sources = XWinSecurity::FromFolder | XWinSecurity::FromSystem;
    }
    const bool needsRoots = settings.certMode != CertMode_None;
    const resip::Data ciphers(settings.cipherSuite.view());
    // Whatever shapes the context must be part of the key; otherwise lines with different settings
    // would share one.
    const std::tuple key(settings.tlsVersion, ciphers, needsRoots, sources, folder);

    static std::mutex mutex;  // lines live on several threads
    // Weak, so a context goes when the last line that uses it lets go.
    static std::map<std::remove_const_t<decltype(key)>, std::weak_ptr<resip::BaseSecurity>> known;
    const std::lock_guard lock(mutex);
    if (const auto entry = known.find(key); entry != known.end()) {
        if (auto security = entry->second.lock()) return security;
    }
    // Made while the lock is held: a second thread with the same settings waits and then finds it
    // ready.
    const auto security = std::make_shared<XWinSecurity>(
        folder, sources, ciphers, static_cast<resip::SecurityTypes::SSLType>(settings.tlsVersion));
    // If this throws, nothing has been entered in the map, and `dial` reports the error.
    if (needsRoots) security->preload();
    // Keeps the map from growing with settings that nobody uses any more.
    std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
    known[key] = security;
    return security;
}

bool contains(const orv::vector<orv::string>& keys, const resip::Data& key) {
    return std::any_of(keys.begin(), keys.end(),
                       [&](const orv::string& one) { return one.view() == key; });
}

/// Who has an accepted key needs no valid certificate; without a required one nothing helps.
bool acceptsCertificate(const WebSocketSettings& settings, const resip::TlsConnectionInfo& info) {
    const auto& required = settings.requiredCertPublicKeys;
    if (settings.certMode == CertMode_None) return true;
    if (!required.empty() && !contains(required, info.publicKey)) return false;
    // A certificate with failures passes only by a key among the accepted ones. That its key is
    // among the required ones does not make up for them.
    return !info.failures || contains(settings.acceptedCertPublicKeys, info.publicKey);
}

}  // namespace

/// Hears the connections for as long as the machine lives.
class WebSocketStateMachine::Ear final : public WebSocketConnection::Owner {
public:
    explicit Ear(WebSocketStateMachine& machine) : mMachine(machine) {}

private:
    void onOpen(WebSocketConnection& connection) override { mMachine.onOpen(connection); }
    void onMessage(WebSocketConnection& connection, std::string payload) override {
        mMachine.onPayload(connection, payload);
    }
    void onClosed(WebSocketConnection& connection, std::uint16_t code,
                  const std::string& reason) override {
        mMachine.onClosed(connection, code, reason);
    }

    WebSocketStateMachine& mMachine;
};

/// Tells that something waits to be tried again.
class WebSocketStateMachine::BackgroundEntry {
public:
    // The entry's life is the life of its id: to reset the pointer, as `exit` does, is enough to
    // give it back.
    ~BackgroundEntry() { BackgroundManager::instance().releaseId(mId); }

private:
    const std::uint32_t mId = BackgroundManager::instance().acquireId();
};

WebSocketStateMachine::WebSocketStateMachine(const LogSubsystem& logSubsystem,
                                             boost::asio::io_context& context,
                                             const WebSocketSettings& settings,
                                             const std::string& name)
    : AbstractStateMachine(logSubsystem, name, State::Disconnected),
      mContext(context),
      mSettings(settings),
      mEar(std::make_shared<Ear>(*this)),
      mTimer(context) {
    resetRetryInterval();
}

WebSocketStateMachine::~WebSocketStateMachine() {
    // The connection lives on by itself until its goodbye is done, but finds no owner any more.
    hangUp("WebSocketStateMachine Destroyed");
}

void WebSocketStateMachine::configure(const WebSocketSettings& settings) {
    // Settings without a URL are ignored as a whole, and the old ones stay.
    if (settings.webSocketURL.empty()) return;
    mSettings = settings;
    // The next `dial` finds a context that fits the new settings. A line that is already open goes
    // on with the old one.
    mSecurity.reset();
}

// ---- States

const char* WebSocketStateMachine::nameOf(State state) const {
    // Indexed by the state's number, so the order must be that of State.
    constexpr const char* kNames[] = {"StateDisconnected", "StateConnecting", "StateConnected",
                                      "StateFailed", "StateSuspended"};
    return kNames[static_cast<int>(state)];
}

bool WebSocketStateMachine::mayFollow(State from, State to) const {
    // No state follows itself, and the only way to Connected leads through Connecting. Suspended
    // can only be reached from Connected.
    switch (from) {
        case State::Disconnected:
            return to == State::Connecting;
        case State::Connecting:
            return to == State::Connected || to == State::Failed || to == State::Disconnected;
        case State::Connected:
            return to == State::Failed || to == State::Disconnected || to == State::Suspended;
        case State::Failed:
        case State::Suspended:
            return to == State::Disconnected || to == State::Connecting;
    }
    return false;
}

void WebSocketStateMachine::exit(State from, State to) {
    // Without this, an old wait could strike in the new state, for example the login's limit after
    // the login has succeeded.
    mTimer.stop();
    mWaitingInBackground.reset();
    // Told however the login ends: by a loss, by a suspension or on purpose.
    if (from == State::Connected && mSettings.isLoginRequired) {
        tell([](WebSocketStateMachineListener& listener) { listener.onLogout(); });
    }
    // Whoever disconnects on purpose during a wait begins with a short delay next time.
    if (from == State::Failed && to == State::Disconnected) resetRetryInterval();
}

void WebSocketStateMachine::enter(State from, State to) {
    switch (to) {
        case State::Disconnected:
            // After a new start the same complaint may be heard again.
            mComplaints.clear();
            return hangUp("Disconnected");
        case State::Connecting:
            return dial();
        case State::Connected:
            if (mSettings.sendImmediatePing) {
                tell([](WebSocketStateMachineListener& listener) { listener.onPing(); });
            }
            // The listeners have just been called and may have changed the state, which
            // waitForSilence checks first.
            return waitForSilence();
        case State::Failed:
            // Needed when the machine itself gives up a line. After onClosed there is no
            // connection left to hang up.
            hangUp("Failed");
            if (from == State::Connected) {
                // A line that was good starts with a short random delay; only attempts that fail
                // one after the other make it longer.
                resetRetryInterval();
            } else {
                // Doubled before it is used: with a first delay of 3 seconds and a maximum of 10,
                // the waits are 6, 10 and 10 seconds. A maximum below 1 counts as 1.
                mRetryDelay =
                    std::min(2 * mRetryDelay,
                             std::chrono::seconds(std::max(1, mSettings.maxRetryIntervalSeconds)));
            }
            return waitToDial();
        case State::Suspended:
            // No timer is started here: the line comes back when a command is to be sent or when
            // suspending is no longer allowed.
            return hangUp("Suspended");
    }
}

template <typename Call>
void WebSocketStateMachine::tell(Call call) {
    forEachListener([&](Listener& listener) {
        // Listeners of another kind are passed over.
        if (auto* ours = dynamic_cast<WebSocketStateMachineListener*>(&listener)) call(*ours);
    });
}

void WebSocketStateMachine::fail(const std::string& text) {
    LOG_AT(Err, logSubsystem(),
           "WebSocketStateMachine(" << name() << ")::openConnection() " << text);
    LOG_AT(
        Warning, logSubsystem(),
        "StateConnecting(" << name()
                           << ")::enter() misconfiguration, connection attempt failed (no retry)");
    tell([&](WebSocketStateMachineListener& listener) { listener.onError(text); });
    // Not Failed, which would dial again with the same settings and meet the same error.
    setCurrentState(State::Disconnected);
}

void WebSocketStateMachine::complain(const std::string& reason) {
    // Each reason is told once until the machine is disconnected. The size is checked first, so a
    // full set takes in no more.
    if (mComplaints.size() >= kMostComplaints || !mComplaints.insert(reason).second) return;
    const auto url = WebSocketUrl::parse(std::string(mSettings.webSocketURL));
    const std::string text = (url ? url->authority() : name()) + ": " + reason;
    tell([&](WebSocketStateMachineListener& listener) { listener.onError(text); });
}

void WebSocketStateMachine::dial() {
    const std::string address(mSettings.webSocketURL.view());
    auto url = WebSocketUrl::parse(address);
    if (!url) return fail("Invalid URL: " + address);
    // Kept across retries, so the shared context is looked up only for the first secure dial and
    // after `configure`.
    if (url->isSecure && !mSecurity) {
        try {
            mSecurity = findSecurity(mSettings);
        } catch (const std::exception& error) {
            return fail(std::string("Error creating TLS connection: ") + error.what());
        }
    }
    // The settings are copied: the connection judges by those it was dialled with, even if
    // `configure` changes them meanwhile.
    const auto accepts = [settings = mSettings, &log = logSubsystem(),
                          name = name()](resip::TlsConnectionInfo& info) {
        const bool accepted = acceptsCertificate(settings, info);
        LOG_AT(Info, log,
               "WebSocketStateDispatcher("
                   << name << ") Verifying: " << info.server
                   << (accepted ? " accepted" : " refused") << ", failures " << info.failures
                   << (contains(settings.acceptedCertPublicKeys, info.publicKey) ||
                               contains(settings.requiredCertPublicKeys, info.publicKey)
                           ? ". Public key matched: "
                           : ". Public key not found: ")
                   << info.publicKey);
        return accepted;
    };
    // The connection does not call its owner from inside `dial`, so mConnection is set before
    // onOpen compares with it.
    mConnection = WebSocketConnection::dial(mContext, {std::move(*url), mSecurity, accepts}, mEar);
}

void WebSocketStateMachine::hangUp(const char* reason) {
    if (mConnection) {
        // The address serves only as a key by which onClosed knows the line again; it is not used
        // to reach the connection.
        mClosing.insert(mConnection.get());
        // mConnection is empty before `close` runs, so whatever still comes from this line no
        // longer matches.
        std::exchange(mConnection, nullptr)->close(1000, reason);
    } else if (getCurrentStateId() == State::Disconnected && mClosing.empty()) {
        // Later, as if the last socket had just closed.
        boost::asio::post(mContext, [this, ear = std::weak_ptr(mEar)] {
            // Whether the ear is gone must be asked first: if the machine has been destroyed,
            // `this` may not be touched.
            if (!ear.expired() && getCurrentStateId() == State::Disconnected && isClosed()) {
                tell([](WebSocketStateMachineListener& listener) { listener.onClosed(); });
            }
        });
    }
}

void WebSocketStateMachine::logIn() {
    mHasSentLogin = false;
    // Lets sendCommand through although the state is still Connecting, but only while the
    // listeners are being called.
    mIsLoggingIn = true;
    if (mSettings.isLoginRequired) {
        LOG_AT(Debug, logSubsystem(),
               "StateConnecting(" << name() << ")::onOpen() connected to service, starting LOGIN");
        tell([](WebSocketStateMachineListener& listener) { listener.onLogin(); });
    }
    mIsLoggingIn = false;
    // A listener may have hung up or changed the state inside onLogin.
    if (getCurrentStateId() != State::Connecting || !mConnection) return;
    // Set by sendCommand. If no listener has sent anything, there is no answer to wait for, and
    // the line counts as connected at once.
    if (mHasSentLogin) {
        mTimer.start(kLoginPatience, [this] {
            LOG_AT(Warning, logSubsystem(),
                   "StateConnecting(" << name() << "): the login has no answer");
            complain("the login has no answer");
            // Leads to another attempt, after a longer wait.
            setCurrentState(State::Failed);
        });
    } else {
        setCurrentState(State::Connected);
    }
}

// ---- Waiting

void WebSocketStateMachine::resetRetryInterval() {
    const int longest = std::max(1, mSettings.initialRetryIntervalSeconds);
    // Between 1 and `longest` seconds: with an initial interval of 5, one of 1, 2, 3, 4 or 5. The
    // chance spreads out clients that have lost the same server together.
    mRetryDelay =
        std::chrono::seconds(1 + resip::Random::getRandom() % static_cast<unsigned>(longest));
}

void WebSocketStateMachine::waitToDial() {
    // Held until `exit` drops it, thus exactly as long as the wait.
    mWaitingInBackground = std::make_unique<BackgroundEntry>();
    mTimer.start(mRetryDelay, [this] { setCurrentState(State::Connecting); });
}

void WebSocketStateMachine::redial() {
    switch (getCurrentStateId()) {
        case State::Failed:
            // Does not wait for the timer but dials at once, and forgets how long the delay had
            // become.
            resetRetryInterval();
            setCurrentState(State::Connecting);
            break;
        case State::Connecting:
        case State::Connected:
            setCurrentState(State::Failed);
            // Entering Failed has already started a wait, from Connecting even with a doubled
            // delay. A short one takes its place here.
            resetRetryInterval();
            waitToDial();
            break;
        case State::Disconnected:
        // Nothing is under way that could be repeated, so the machine stays as it is.
        case State::Suspended:
            break;
    }
}

void WebSocketStateMachine::setSuspendable(bool suspendable) {
    mSuspendable = suspendable;
    // A line that may not be suspended any more is dialled at once and does not wait for the next
    // command.
    if (!suspendable && getCurrentStateId() == State::Suspended) setCurrentState(State::Connecting);
}

void WebSocketStateMachine::waitForSilence() {
    const std::chrono::seconds interval(mSettings.pingIntervalSeconds);
    // An interval below one second turns the watch off.
    if (interval.count() < 1 || getCurrentStateId() != State::Connected) return;
    // Counts from the older of the two times, as either direction being silent for too long calls
    // for something to be done.
    const auto silentFor = std::chrono::steady_clock::now() - std::min(mLastSent, mLastHeard);
    // With an interval of 30 seconds, something sent 10 seconds ago and the last message 25
    // seconds old, the timer runs for 5. If the older time is already 40 seconds back, a whole
    // interval follows. Rounding up keeps the timer from firing a moment too early, when onSilence
    // would find nothing to do.
    mTimer.start(std::chrono::ceil<std::chrono::milliseconds>(
                     silentFor < interval ? interval - silentFor : interval),
                 [this] { onSilence(); });
}

void WebSocketStateMachine::onSilence() {
    const std::chrono::seconds interval(mSettings.pingIntervalSeconds);
    const auto now = std::chrono::steady_clock::now();
    // Nothing has been sent for a whole interval: the line is suspended if that is allowed, and
    // otherwise the listeners may send something of their own.
    if (now - mLastSent >= interval) {
        if (mSuspendable) {
            setCurrentState(State::Suspended);
            return;
        }
        tell([](WebSocketStateMachineListener& listener) { listener.onPing(); });
    } else if (now - mLastHeard >= interval) {
        sendPing();  // whoever keeps asking a server that hangs would never notice it
    }
    // Starts no timer if a listener has led the machine out of Connected.
    waitForSilence();
}

// ---- Sending

bool WebSocketStateMachine::sendCommand(const std::int64_t& requestId, WebSocketCommand& command,
                                        std::string& error, bool omitPayloadInLog) {
    const State state = getCurrentStateId();
    error.clear();
    if (state == State::Suspended) {
        error = "Suspended/Reconnecting";
        // Only wakes the line. The command itself is not kept: the caller gets false and has to
        // send it again once the line is connected.
        setCurrentState(State::Connecting);
    } else if (!mConnection || !(state == State::Connected || mIsLoggingIn)) {
        // While connecting, commands are only taken from inside the login callbacks.
        error = "Invalid State";
    }
    std::string text;
    text.reserve(error.empty() ? command.getSizeHint(requestId) : 0);
    if (error.empty() && !command.serialize(requestId, text)) {
        error = "Error generating command text";
    }
    if (!error.empty()) {
        LOG_AT(Debug, logSubsystem(),
               "WebSocketStateMachine("
                   << name() << " request " << requestId << ' ' << command.getCommandName()
                   << ")::sendCommand(): Problem while sending command with requestHandle: "
                   << requestId << ": " << error);
        return false;
    }
    if (mSettings.logPayload && resip::Log::isOn(resip::Log::Info, logSubsystem())) {
        LOG_AT(Info, logSubsystem(),
               "\n========= Sending to websocket ("
                   << name() << " request " << requestId << ' ' << command.getCommandName()
                   << ") ======\n"
                   << (omitPayloadInLog ? "[ message omitted ]" : maskedForLog(text)));
    }
    mConnection->send(std::move(text), command.isBinary());
    // Tells logIn that an answer is to be expected.
    mHasSentLogin = true;
    mLastSent = std::chrono::steady_clock::now();
    return true;
}

void WebSocketStateMachine::sendPing() {
    if (!mConnection) return;
    // A ping of the WebSocket itself, which no listener sees. If the pong stays away, the
    // connection ends and onClosed hears of it.
    mConnection->ping();
    mLastSent = std::chrono::steady_clock::now();
}

void WebSocketStateMachine::decideLogin(const WebSocketMessage& answer,
                                        const std::function<void(const StatusResponse&)>& refused) {
    StatusResponse status;
    if (!status.parse(*answer)) {
        LOG_AT(Err, logSubsystem(), name() << " StateConnecting: Failed to parse message");
        // The state stays Connecting and the login's timer runs on, so without a better answer the
        // attempt fails in the end.
        return;
    }
    if (!status.isGood()) {
        LOG_AT(
            Err, logSubsystem(),
            name()
                << " StateConnecting: Couldn't login to the server, server responded with error: "
                << status.errorCode);
        // Called while the state is still Connecting, before the change to Failed hangs up.
        refused(status);
    } else {
        LOG_AT(Debug, logSubsystem(), name() << " StateConnecting: Login successful");
    }
    setCurrentState(status.isGood() ? State::Connected : State::Failed);
}

// ---- The connection

void WebSocketStateMachine::onOpen(const WebSocketConnection& connection) {
    // A line that was hung up while it was opening must not begin a login.
    if (&connection == mConnection.get() && getCurrentStateId() == State::Connecting) logIn();
}

void WebSocketStateMachine::onPayload(const WebSocketConnection& connection,
                                      const std::string& payload) {
    if (&connection != mConnection.get()) return;
    // Whatever arrives counts as a sign of life, even if it turns out to be no JSON.
    mLastHeard = std::chrono::steady_clock::now();
    const auto document = std::make_shared<rapidjson::Document>();
    const bool isJson = Json::parse(payload, *document);
    if (mSettings.logPayload && resip::Log::isOn(resip::Log::Info, logSubsystem())) {
        LOG_AT(Info, logSubsystem(),
               "\n========= Received from websocket ("
                   << name() << ") ========\n"
                   << (isJson ? maskedForLog(*document)
                              : "(" + std::to_string(payload.size()) + " bytes, no JSON)"));
    }
    if (!isJson) {  // it may be what somebody waits for
        complain("no JSON, or too much of it, in " + std::to_string(payload.size()) + " bytes");
    }
    // Shared, so a listener may keep the message beyond this call without a copy.
    const WebSocketMessage message = document;
    // The state is asked for here because `complain` has called listeners, who may have changed
    // it.
    if (getCurrentStateId() == State::Connected) {
        tell([&](WebSocketStateMachineListener& listener) { listener.onMessage(message); });
    } else if (getCurrentStateId() == State::Connecting) {
        mIsLoggingIn = true;  // an answer may ask for more
        tell([&](WebSocketStateMachineListener& listener) { listener.onLoginResponse(message); });
        mIsLoggingIn = false;
    }
}

void WebSocketStateMachine::onClosed(const WebSocketConnection& connection, std::uint16_t code,
                                     const std::string& reason) {
    // A line that we hung up ourselves is no loss and causes no retry. The listeners are told when
    // the machine is disconnected and the last such line is gone.
    if (mClosing.erase(&connection)) {
        if (getCurrentStateId() == State::Disconnected && isClosed()) {
            tell([](WebSocketStateMachineListener& listener) { listener.onClosed(); });
        }
        return;
    }
    if (&connection != mConnection.get()) return;
    LOG_AT(Info, logSubsystem(),
           "onClose called from websocket (" << name() << "), remoteCode: " << code
                                             << " remoteReason: " << reason);
    // Let go before the state changes, so that hangUp does not take a dead line for one that still
    // has to close.
    mConnection.reset();
    // A line that was connected is always tried again; one that never got so far only if a
    // listener allows it for this code.
    bool mayRetry = getCurrentStateId() == State::Connected;
    // One that was good and is lost comes back.
    if (!mayRetry || code == kMessageTooBig) {
        complain(reason.empty() ? "closed with code " + std::to_string(code) : reason);
    }
    tell([&](WebSocketStateMachineListener& listener) {
        // After the first yes, the other listeners are not asked any more.
        mayRetry = mayRetry || listener.isRetryAllowed(code);
    });
    setCurrentState(mayRetry ? State::Failed : State::Disconnected, code);
}

}  // namespace Orvane::WebSocket
