#include "NotificationServiceImpl.h"

#include "NotificationRecords.h"
#include "NotificationServiceInterface.h"

namespace Orvane::Notification {
namespace {

SubscribeCommand subscription(const ChannelSettings& settings) {
    const auto& [auth, build, push, device, line] = settings;
    SubscribeCommand command{auth.groupName,      auth.userName, auth.password, build.locale,
                             build.applicationID, device,        "None",        {}};
    if (push.pushType == PushType_ApplePushKit) command.pushType = "ApplePushKit";
    if (push.pushType == PushType_GoogleCloudMessaging) command.pushType = "GoogleCloudMessaging";
    if (command.pushType != std::string_view("None")) command.pushToken = push.pushToken;
    return command;
}

/// Nothing for what is no notification, or not a whole one.
std::optional<NotificationEvent> readNotification(const rapidjson::Value& message) {
    if (WebSocket::commandOf(message) != std::string_view("EVENT_NOTIFICATION")) return {};
    const auto type = message.FindMember("eventType");
    const auto data = message.FindMember("eventData");
    const auto date = message.FindMember("eventDate");
    const auto end = message.MemberEnd();
    if (type == end || data == end || date == end || !type->value.IsString() ||
        !data->value.IsString() || !date->value.IsInt64()) {
        return {};
    }
    return NotificationEvent{{type->value.GetString(), type->value.GetStringLength()},
                             {data->value.GetString(), data->value.GetStringLength()},
                             date->value.GetInt64()};
}

}  // namespace

void NotificationServiceImpl::configure(const ChannelSettings& settings) {
    mSettings = settings;
    const auto line = withPhoneTls(settings.wsSettings, mModule.phone()->sslCipherOptions());
    if (mLine) return mLine->configure(line);
    mLine = std::make_unique<WebSocket::WebSocketStateMachine>(
        LogSubsystem::PVX, mModule.ioContext(), line,
        "Notification Channel " + std::to_string(mHandle));
    mLine->addListener(this);
}

void NotificationServiceImpl::setHandler(NotificationHandler* handler) {
    if (mHandler) return fireError("Account Handler Already Set");
    mHandler = handler;
}

void NotificationServiceImpl::connect() {
    const bool isDisconnected = mLine && mLine->getCurrentStateId() == State::Disconnected;
    if (!isDisconnected || !mLine->setCurrentState(State::Connecting)) {
        fireError("Invalid Account State");
    }
}

void NotificationServiceImpl::disconnect() {
    if (!mLine) return fireError("Invalid State");
    const AuthInfo& auth = mInUse.authInfo;
    WebSocket::RecordCommand command(
        "UNSUBSCRIBE",
        UnsubscribeCommand{auth.groupName, auth.userName, auth.password, mInUse.deviceUUID});
    send(command);
    mLine->setCurrentState(State::Disconnected);
}

void NotificationServiceImpl::onNetworkChange() {
    if (mLine) mLine->redial();
}

void NotificationServiceImpl::send(WebSocket::WebSocketCommand& command) {
    std::string error;
    if (!mLine->sendCommand(mNextRequest++, command, error)) fireError(error);
}

template <typename Event>
void NotificationServiceImpl::fire(int (NotificationHandler::*member)(const ChannelHandle&,
                                                                      const Event&),
                                   const Event& event) {
    mModule.fire(mHandler, member, mHandle, event);
}

void NotificationServiceImpl::fireError(const orv::string& text) {
    fire(&NotificationHandler::onError, ErrorEvent{0, text});
}

// ---- The line

void NotificationServiceImpl::onStateTransition(State previous, State next, int) {
    // The settings may change while it dials. The server that it dials hears nothing of that.
    if (next == State::Connecting) mInUse = mSettings;
    fire(&NotificationHandler::onChannelStateChanged,
         ChannelStateChangedEvent{static_cast<ChannelState>(previous),
                                  static_cast<ChannelState>(next)});
}

void NotificationServiceImpl::onLogin() {
    if (mInUse.authInfo.userName.empty()) return;
    LOG_AT(Debug, LogSubsystem::PVX, "ChannelStateConnecting: Initiating Login to PVX");
    WebSocket::RecordCommand command("SUBSCRIBE", subscription(mInUse));
    send(command);
}

void NotificationServiceImpl::onLoginResponse(const WebSocket::WebSocketMessage& message) {
    mLine->decideLogin(message, [this](const WebSocket::StatusResponse& refusal) {
        fireError(refusal.errorCode);
    });
}

void NotificationServiceImpl::onMessage(const WebSocket::WebSocketMessage& message) {
    if (const auto event = readNotification(*message)) {
        return fire(&NotificationHandler::onNotification, *event);
    }
    // The service may also end a subscription by itself.
    WebSocket::StatusResponse status;
    if (!status.parse(*message) || status.command != "UNSUBSCRIBE") return;
    if (!status.isGood()) fireError(status.errorCode);
    mLine->setCurrentState(State::Disconnected);
}

bool NotificationServiceImpl::isRetryAllowed(std::uint16_t closeCode) {
    const bool isFinal = closeCode == 4100 || closeCode == 4101;
    if (isFinal) {
        LOG_AT(Warning, LogSubsystem::PVX,
               "Connection Close/Failure with error code " << closeCode << " Retry disabled");
    }
    return !isFinal;
}

}  // namespace Orvane::Notification
