#pragma once

#include <orvane/WebSocketSettings.h>

#include <chrono>
#include <set>

#include "AbstractStateMachine.h"
#include "AsioTimer.h"
#include "WebSocketCommand.h"
#include "WebSocketConnection.h"

namespace Orvane::WebSocket {

/// The numbers that all services report.
enum class WebSocketStateId { Disconnected, Connecting, Connected, Failed, Suspended };

/// Whoever uses a line to a server. Hears everything on the thread of its context.
class WebSocketStateMachineListener : public AbstractStateMachineListener<WebSocketStateId> {
public:
    /// The line is open: send the login now. Who sends nothing needs none.
    virtual void onLogin() = 0;
    /// What comes until the login is decided: answer with setCurrentState(Connected), or Failed.
    virtual void onLoginResponse(const WebSocketMessage& message) = 0;
    /// The line that was logged in is lost, or about to be closed.
    virtual void onLogout() {}
    virtual void onMessage(const WebSocketMessage& message) = 0;
    /// Nothing has been sent for a while: `sendPing`, or a command of the service's own.
    virtual void onPing() = 0;
    /// Whether to dial again after an attempt that ended with this code.
    virtual bool isRetryAllowed(std::uint16_t closeCode) = 0;
    /// In state Disconnected no socket is left. Once after each way there.
    virtual void onClosed() {}
    /// A setting that cannot work, with Disconnected behind it, or why the line fails: each reason
    /// once, until somebody disconnects.
    virtual void onError(const std::string& /*text*/) {}

protected:
    ~WebSocketStateMachineListener() = default;
};

/// A service's line to its server. Lives on the thread of its context; it must not be deleted from
/// inside one of its own calls.
///
/// | state | meanwhile | goes on |
/// |---|---|---|
/// | Disconnected | nothing is open | `setCurrentState(Connecting)` |
/// | Connecting | dials, then waits 30 s for the answer to the login | Connected, Failed; |
/// | | | Disconnected when no retry is allowed |
/// | Connected | pings when nothing else is sent | Failed with the line; |
/// | | | Suspended in place of a ping |
/// | Failed | waits: 1 to `initialRetry…` seconds, then twice as long each time | Connecting |
/// | Suspended | nothing is open | Connecting with the next command, which fails |
///
/// From everywhere `setCurrentState(Disconnected)` leads there.
class WebSocketStateMachine final : public AbstractStateMachine<WebSocketStateId> {
public:
    /// `name` is for the log.
    WebSocketStateMachine(const LogSubsystem& logSubsystem, boost::asio::io_context& context,
                          const WebSocketSettings& settings, const std::string& name);
    /// Says goodbye to the server, and waits for nobody.
    ~WebSocketStateMachine() override;

    /// False, with the reason, when it cannot go out now; it is not kept for later. Until the login
    /// is accepted nothing else can be sent.
    bool sendCommand(const std::int64_t& requestId, WebSocketCommand& command, std::string& error,
                     bool omitPayloadInLog = false);
    void sendPing();

    /// For a login that a "STATUS_RESPONSE" answers: goes on to Connected, or calls `refused` with
    /// what the service says, and goes to Failed.
    void decideLogin(const WebSocketMessage& answer,
                     const std::function<void(const StatusResponse&)>& refused);

    /// From the next dial on. An empty URL: no change.
    void configure(const WebSocketSettings& settings);
    const WebSocketSettings& settings() const { return mSettings; }

    /// Whether to close the line when a ping would be due.
    void setSuspendable(bool suspendable);
    /// Leaves a line that is of no use, because of another network or a silent server, and dials
    /// anew soon. Not while Disconnected or Suspended.
    void redial();
    /// The next time a lost line is dialled again after a short delay.
    void resetRetryInterval();
    /// No socket is left.
    bool isClosed() const { return mClosing.empty() && !mConnection; }

private:
    using State = WebSocketStateId;
    class Ear;
    class BackgroundEntry;

    const char* nameOf(State state) const override;
    bool mayFollow(State from, State to) const override;
    void exit(State from, State to) override;
    void enter(State from, State to) override;

    template <typename Call>
    void tell(Call call);

    void dial();
    void hangUp(const char* reason);
    void logIn();
    void waitToDial();
    void waitForSilence();
    void onSilence();
    void fail(const std::string& text);
    void complain(const std::string& reason);

    // From the connection, by way of the ear.
    void onOpen(const WebSocketConnection& connection);
    void onPayload(const WebSocketConnection& connection, const std::string& payload);
    void onClosed(const WebSocketConnection& connection, std::uint16_t code,
                  const std::string& reason);

    boost::asio::io_context& mContext;
    WebSocketSettings mSettings;
    std::shared_ptr<resip::BaseSecurity> mSecurity;  ///< for the settings as they are
    const std::shared_ptr<Ear> mEar;
    std::shared_ptr<WebSocketConnection> mConnection;
    std::set<const WebSocketConnection*> mClosing;  ///< replaced, and not closed yet
    AsioTimer mTimer;                               ///< what it waits for depends on the state
    std::chrono::steady_clock::time_point mLastSent;
    std::chrono::steady_clock::time_point mLastHeard;
    std::chrono::seconds mRetryDelay{};
    std::unique_ptr<BackgroundEntry> mWaitingInBackground;
    std::set<std::string> mComplaints;  ///< told already
    bool mIsLoggingIn = false;          ///< the listeners are asked to: they may send
    bool mHasSentLogin = false;
    bool mSuspendable = false;
};

}  // namespace Orvane::WebSocket
