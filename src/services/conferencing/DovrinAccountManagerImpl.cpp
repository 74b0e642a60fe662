#include "DovrinAccountManagerImpl.h"

#include "ConferenceCommands.h"
#include "DovrinAccountManagerInterface.h"
#include "services/websocket/WebSocketRecords.h"

namespace Orvane::DOVRIN::Account {

const orv::string& DovrinAccountManagerImpl::deviceUuid() const {
    return mModule.phone()->getDeviceUuid();
}

void DovrinAccountManagerImpl::configure(const DovrinAccountSettings& settings) {
    const WebSocket::WebSocketSettings former = std::move(mSettings.wsSettings);
    mSettings = settings;
    if (settings.wsSettings.webSocketURL.empty() && mLine) mSettings.wsSettings = former;

    WebSocket::WebSocketSettings line =
        withPhoneTls(mSettings.wsSettings, mModule.phone()->sslCipherOptions());
    line.backgroundSocketsIfPossible = true;
    if (settings.userName.empty()) line.isLoginRequired = false;
    if (mLine) return mLine->configure(line);
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "Creating state machine for WebSocket: " << line.webSocketURL);
    mLine = std::make_unique<WebSocket::WebSocketStateMachine>(
        LogSubsystem::DOVRIN, mModule.ioContext(), line,
        "Dovrin Account " + std::to_string(mHandle));
    mLine->addListener(this);
}

void DovrinAccountManagerImpl::setHandler(DovrinAccountHandler* handler) {
    if (mHandler) return fireError("Account Handler Already Set");
    mHandler = handler;
}

void DovrinAccountManagerImpl::enable() {
    const bool isDisconnected = mLine && mLine->getCurrentStateId() == State::Disconnected;
    if (!isDisconnected || !mLine->setCurrentState(State::Connecting)) {
        LOG_AT(Err, LogSubsystem::DOVRIN,
               "When enabling DOVRIN account the state should be StateDisconnected, but is "
                   << (mLine ? mLine->stateName() : "without settings"));
        fireError("Invalid Account State");
    }
}

void DovrinAccountManagerImpl::disable() {
    if (!mLine || !mLine->setCurrentState(State::Disconnected)) fireError("Invalid Account State");
}

void DovrinAccountManagerImpl::setSuspendable(bool suspendable) {
    if (!mLine) return fireError("Invalid Account State");
    mLine->setSuspendable(suspendable);
}

void DovrinAccountManagerImpl::onNetworkChange() {
    if (!mLine || mLine->getCurrentStateId() == State::Disconnected) return;
    LOG_AT(Debug, LogSubsystem::DOVRIN,
           "Network change detected; re-connecting websocket for DovrinAccountManagerImpl");
    mSubscribesAgain = mSettings.autoSubscribeAfterNetworkChange;
    mLine->redial();
}

bool DovrinAccountManagerImpl::send(WebSocket::WebSocketCommand& command, std::string& error,
                                    bool omitPayloadInLog) {
    if (!mLine) {
        error = "Invalid State";
        return false;
    }
    return mLine->sendCommand(mNextRequest++, command, error, omitPayloadInLog);
}

void DovrinAccountManagerImpl::fireError(const orv::string& text) {
    fire(mHandler, &DovrinAccountHandler::onError, mHandle, ErrorEvent{text});
}

// ---- The line

void DovrinAccountManagerImpl::onStateTransition(State previous, State next, int reason) {
    // The settings may change while it dials. The server that it dials hears nothing of that.
    if (next == State::Connecting) mInUse = mSettings;
    fire(mHandler, &DovrinAccountHandler::onAccountStateChanged, mHandle,
         DovrinAccountStateChangedEvent{static_cast<DovrinAccountState>(previous),
                                        static_cast<DovrinAccountState>(next), reason});
    if (next == State::Connected && std::exchange(mSubscribesAgain, false)) {
        mConferences.subscribeAgain();
    }
    if (next == State::Disconnected) mSubscribesAgain = false;
}

void DovrinAccountManagerImpl::onLogin() {
    if (mInUse.userName.empty()) return;
    LOG_AT(Debug, LogSubsystem::DOVRIN, "Initiating Login to DOVRIN");
    WebSocket::RecordCommand login(
        "LOGIN", LoginCommand{mInUse.group, mInUse.userName, mInUse.password, mInUse.displayName,
                              mInUse.xmppUserName});
    std::string error;
    if (!send(login, error, true)) fireError(error);
}

void DovrinAccountManagerImpl::onLoginResponse(const WebSocket::WebSocketMessage& message) {
    mLine->decideLogin(message, [this](const WebSocket::StatusResponse& refusal) {
        fireError(refusal.errorCode);
    });
}

void DovrinAccountManagerImpl::onMessage(const WebSocket::WebSocketMessage& message) {
    mConferences.onMessage(*message);
}

bool DovrinAccountManagerImpl::isRetryAllowed(std::uint16_t closeCode) {
    const bool isFinal =
        closeCode == 4100 || closeCode == 4101 || closeCode == 4102 || closeCode == 4104;
    if (isFinal) {
        LOG_AT(Warning, LogSubsystem::DOVRIN,
               "Connection Close/Failure with error code " << closeCode << " Retry disabled");
    }
    return !isFinal;
}

}  // namespace Orvane::DOVRIN::Account
