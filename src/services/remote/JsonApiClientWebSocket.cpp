#include "JsonApiClientWebSocket.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>

#include "base/ThreadIf.h"
#include "base/json/ReadMember.h"

namespace Orvane::JsonApi {
namespace {

using WebSocket::WebSocketStateId;

constexpr std::chrono::seconds kGoodbye{1};

/// A finished message as it stands.
class JsonDataCommand final : public WebSocket::WebSocketCommand {
public:
    explicit JsonDataCommand(const Json::JsonDataPtr& message) : mMessage(message) {}

    const char* getCommandName() const override { return ""; }
    std::int64_t getRequestId() const override { return 0; }
    bool serialize(const std::int64_t&, std::string& out) override {
        out.append(mMessage->getMessage(), mMessage->getMessageSize());
        out.append(mMessage->getBinary(), mMessage->getBinarySize());
        return true;
    }
    std::uint32_t getSizeHint(const std::int64_t&) override {
        return static_cast<std::uint32_t>(mMessage->getMessageSize() + mMessage->getBinarySize());
    }
    bool isBinary() const override { return mMessage->isBinary(); }

private:
    const Json::JsonDataPtr mMessage;
};

/// What a message has to hold to find its module. Null, or what is wrong.
const char* faultOf(const rapidjson::Value& message) {
    const rapidjson::Value* const module = Json::findMember(message, "moduleId");
    const rapidjson::Value* const function = Json::findMember(message, "functionObject");
    if (!module) return "Node missing: module-id. Aborting decode.";
    if (!module->IsString()) return "Invalid module-id format. Aborting decode.";
    if (!function) return "Node missing: functionObject.";
    if (!function->IsObject()) return "Invalid functionObject";
    return nullptr;
}

}  // namespace

JsonApiClientWebSocket::JsonApiClientWebSocket(resip::Reactor* worker, Owner& owner)
    : mWorker(worker), mOwner(&owner), mGoodbye(mAsio->ioContext()) {
    mAsio->start();
    post([] { resip::nameThisThread("Orvane_JsonApi"); });
}

void JsonApiClientWebSocket::end() {
    mOwner = nullptr;
    mAsio->stop();
}

template <typename Work>
void JsonApiClientWebSocket::post(Work work) {
    boost::asio::post(mAsio->ioContext(), std::move(work));
}

template <typename Tell>
void JsonApiClientWebSocket::tell(Tell tell) {
    mWorker->post(resip::makeStaticReadCallback(
        [self = shared_from_this(), tell] { return self->mOwner ? tell(*self->mOwner) : void(); }));
}

void JsonApiClientWebSocket::connect(const WebSocket::WebSocketSettings& settings, unsigned dial) {
    post([=, this] { this->dial(settings, dial); });
}

void JsonApiClientWebSocket::dial(const WebSocket::WebSocketSettings& settings, unsigned number) {
    if (!mMachine) {
        mMachine = std::make_unique<WebSocket::WebSocketStateMachine>(
            LogSubsystem::REMOTE_CONTROL, mAsio->ioContext(), settings, "JSON Api Client");
        mMachine->addListener(this);
    }
    const WebSocket::WebSocketSettings& former = mMachine->settings();
    if (former.webSocketURL != settings.webSocketURL || former.certMode != settings.certMode) {
        mMachine->setCurrentState(WebSocketStateId::Disconnected);
        mMachine->configure(settings);
    }
    mDial = number;
    if (mMachine->getCurrentStateId() == WebSocketStateId::Connected) {
        report(State::Open, mDial);
    } else if (mMachine->getCurrentStateId() == WebSocketStateId::Disconnected) {
        mMachine->setCurrentState(WebSocketStateId::Connecting);
    }
}

void JsonApiClientWebSocket::disconnect() {
    post([this] {
        if (mMachine) mMachine->setCurrentState(WebSocketStateId::Disconnected);
    });
}

void JsonApiClientWebSocket::redial() {
    post([this] {
        if (mMachine) mMachine->redial();
    });
}

void JsonApiClientWebSocket::send(const Json::JsonDataPtr& message, unsigned line) {
    post([=, this] {
        if (line == mLine) write(message);
    });
}

void JsonApiClientWebSocket::write(const Json::JsonDataPtr& message) {
    JsonDataCommand command(message);
    std::string error;
    if (mMachine->sendCommand(0, command, error)) return;
    LOG_AT(Err, LogSubsystem::REMOTE_CONTROL,
           "Failed to send to websocket: " << error << ": "
                                           << WebSocket::maskedForLog(message->getMessage()));
}

// ---- From the state machine

void JsonApiClientWebSocket::report(State state, unsigned dial) {
    tell([=, line = state == State::Open ? mLine : 0](Owner& owner) {
        owner.onLine(state, line, dial);
    });
}

void JsonApiClientWebSocket::reportClosed() {
    mGoodbye.stop();
    if (const auto dial = std::exchange(mClosing, std::nullopt)) report(State::Closed, *dial);
}

void JsonApiClientWebSocket::onStateTransition(WebSocketStateId, WebSocketStateId next, int) {
    switch (next) {
        case WebSocketStateId::Disconnected:
            mClosing = mDial;
            return mGoodbye.start(kGoodbye, [this] { reportClosed(); });
        case WebSocketStateId::Connecting:
            reportClosed();
            return report(State::Connecting, mDial);
        case WebSocketStateId::Connected:
            ++mLine;
            return report(State::Open, mDial);
        case WebSocketStateId::Failed:
            return report(State::Failed, mDial);
        case WebSocketStateId::Suspended:
            return;
    }
}

void JsonApiClientWebSocket::onMessage(const WebSocket::WebSocketMessage& message) {
    if (message->HasParseError()) {
        LOG_AT(Warning, LogSubsystem::REMOTE_CONTROL,
               "JsonApiClientWebSocket::onMessage(): Invalid request format, parse error occured:"
                   << message->GetParseError() << " aborting decode.");
        return;
    }
    if (!Json::findMember(*message, "suppressLog")) {
        LOG_AT(Debug, LogSubsystem::REMOTE_CONTROL,
               "JsonApiClientWebSocket::onMessage(): "
                   << this << "\n========= Received from websocket ======\n"
                   << WebSocket::maskedForLog(*message)
                   << "\n=====================================");
    }
    if (const char* fault = faultOf(*message)) {
        LOG_AT(Warning, LogSubsystem::REMOTE_CONTROL,
               "JsonApiClientWebSocket::onMessage(): " << fault);
        return;
    }
    tell([message](Owner& owner) { owner.onMessage(*message); });
}

void JsonApiClientWebSocket::onError(const std::string& text) {
    tell([text](Owner& owner) { owner.onLineError(text); });
}

}  // namespace Orvane::JsonApi
