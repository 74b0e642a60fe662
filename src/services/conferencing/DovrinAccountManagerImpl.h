#pragma once

#include <orvane/DovrinAccountManager.h>

#include "DovrinConferenceManagerImpl.h"
#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::DOVRIN::Account {

class DovrinAccountManagerInterface;

/// One account: its line to the service, which it logs in, and its conferences. Lives on the
/// module's thread.
class DovrinAccountManagerImpl final : WebSocket::WebSocketStateMachineListener {
public:
    DovrinAccountManagerImpl(DovrinAccountManagerInterface& module, DovrinAccountHandle handle)
        : mModule(module), mHandle(handle) {}

    DovrinAccountHandle handle() const { return mHandle; }
    const DovrinAccountSettings& settings() const { return mSettings; }
    const orv::string& deviceUuid() const;
    Conference::DovrinConferenceManagerImpl& conferences() { return mConferences; }

    void configure(const DovrinAccountSettings& settings);
    /// Only the first one, until it is taken away.
    void setHandler(DovrinAccountHandler* handler);
    DovrinAccountHandler* takeHandler() { return std::exchange(mHandler, nullptr); }

    void enable();
    void disable();
    void setSuspendable(bool suspendable);
    void onNetworkChange();

    /// False, with the reason, when the command cannot go out now.
    bool send(WebSocket::WebSocketCommand& command, std::string& error,
              bool omitPayloadInLog = false);

    template <typename Handler, typename Member, typename... Args>
    void fire(Handler* handler, Member member, const Args&... args);

private:
    using State = WebSocket::WebSocketStateId;

    void fireError(const orv::string& text);

    void onStateTransition(State previous, State next, int reason) override;
    void onLogin() override;
    void onLoginResponse(const WebSocket::WebSocketMessage& message) override;
    void onMessage(const WebSocket::WebSocketMessage& message) override;
    void onPing() override { mLine->sendPing(); }
    bool isRetryAllowed(std::uint16_t closeCode) override;
    void onError(const std::string& text) override { fireError(text); }

    DovrinAccountManagerInterface& mModule;
    const DovrinAccountHandle mHandle;
    DovrinAccountHandler* mHandler = nullptr;
    DovrinAccountSettings mSettings;
    DovrinAccountSettings mInUse;  ///< those of the line that there is
    std::int64_t mNextRequest = 1;
    bool mSubscribesAgain = false;  ///< once it is connected
    Conference::DovrinConferenceManagerImpl mConferences{*this};
    std::unique_ptr<WebSocket::WebSocketStateMachine> mLine;  ///< from the first settings on
};

}  // namespace Orvane::DOVRIN::Account
