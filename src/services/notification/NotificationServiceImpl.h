#pragma once

#include <orvane/NotificationService.h>

#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::Notification {

class NotificationServiceInterface;

/// One channel: its line to the service, which it logs in. Lives on the module's thread.
class NotificationServiceImpl final : WebSocket::WebSocketStateMachineListener {
public:
    NotificationServiceImpl(NotificationServiceInterface& module, ChannelHandle handle)
        : mModule(module), mHandle(handle) {}

    void configure(const ChannelSettings& settings);
    /// Only the first one, until it is taken away.
    void setHandler(NotificationHandler* handler);
    NotificationHandler* takeHandler() { return std::exchange(mHandler, nullptr); }

    void connect();
    void disconnect();
    void onNetworkChange();

private:
    using State = WebSocket::WebSocketStateId;

    void send(WebSocket::WebSocketCommand& command);
    template <typename Event>
    void fire(int (NotificationHandler::*member)(const ChannelHandle&, const Event&),
              const Event& event);
    void fireError(const orv::string& text);

    void onStateTransition(State previous, State next, int reason) override;
    void onLogin() override;
    void onLoginResponse(const WebSocket::WebSocketMessage& message) override;
    void onMessage(const WebSocket::WebSocketMessage& message) override;
    void onPing() override { mLine->sendPing(); }
    bool isRetryAllowed(std::uint16_t closeCode) override;
    void onError(const std::string& text) override { fireError(text); }

    NotificationServiceInterface& mModule;
    const ChannelHandle mHandle;
    NotificationHandler* mHandler = nullptr;
    ChannelSettings mSettings;
    ChannelSettings mInUse;  ///< those of the line that there is
    std::int64_t mNextRequest = 1;
    std::unique_ptr<WebSocket::WebSocketStateMachine> mLine;  ///< from the first settings on
};

}  // namespace Orvane::Notification
