#pragma once

#include "RemoteSyncRecords.h"
#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::RemoteSync {

class SyncManagerInterface;

/// One session: a line to a sync server, who logs in there, and who hears of it. Lives on the
/// module's thread.
class SyncManagerImpl final : public WebSocket::WebSocketStateMachineListener {
public:
    SyncManagerImpl(SyncManagerInterface& module, SessionHandle handle)
        : mModule(module), mHandle(handle) {}

    // Before the first settings there is no line, and what needs one fails with an OnErrorEvent.

    void configureSettings(const RemoteSyncSettings& settings);
    void connect();
    void disconnect();
    void send(RequestHandle request, WebSocket::WebSocketCommand& command);
    void onNetworkChange();

    void onMessage(const WebSocket::WebSocketMessage& message) override;

    SessionHandle handle() const { return mHandle; }
    RemoteSyncHandler* handler = nullptr;  ///< the application's

private:
    using State = WebSocket::WebSocketStateId;
    using Message = rapidjson::Value;

    void onStateTransition(State previous, State next, int reason) override;
    void onLogin() override;
    void onLoginResponse(const WebSocket::WebSocketMessage& message) override;
    void onPing() override;
    bool isRetryAllowed(std::uint16_t closeCode) override;
    void onError(const std::string& text) override;

    /// Whether there is a line; reports an error if not.
    bool hasLine();
    void fireError(RequestHandle request, const std::string& code, const std::string& text);
    template <typename Event>
    void fire(int (RemoteSyncHandler::*member)(const SessionHandle&, const Event&),
              const Event& event);

    // What comes from the server, by its "cmd".
    template <auto member>
    void onAnswer(const Message& message);
    template <auto member>
    void onNotification(const Message& message);
    void onStatus(const Message& message);
    void onRange(const Message& message);
    void onConversations(const Message& message);
    void onItemsUpdated(const Message& message);
    void onConversationUpdated(const Message& message);
    void onPingAnswer(const Message& message);

    SyncManagerInterface& mModule;
    const SessionHandle mHandle;
    RemoteSyncSettings mSettings;
    /// Of the server that is being dialled, which may no longer be that of the settings.
    RemoteSyncSettings mLogin;
    std::unique_ptr<WebSocket::WebSocketStateMachine> mLine;
};

}  // namespace Orvane::RemoteSync
