#include "WebSocketServerManagerImpl.h"
#include "phone/AsioModule.h"

namespace Orvane::WebSocketServer {
namespace {

std::shared_ptr<AsioHolder> makeThread() {
    auto thread = AsioHolder::create();
    thread->start();
    return thread;
}

/// The module behind the manager. It has a thread of its own, so that strangers hold up nobody.
class WebSocketServerManagerInterface final : public WebSocketServerManager,
                                              public AsioModule,
                                              public ServerOwner {
public:
    explicit WebSocketServerManagerInterface(PhoneInterface* phone)
        : AsioModule(phone, makeThread()) {}

    int process(int timeout) override { return AsioModule::process(timeout); }
    int interruptProcess() override {
        AsioModule::interruptProcess();
        return 0;
    }
    void setCallbackHook(void (*function)(void*), void* context) override {
        AsioModule::setCallbackHook(function, context);
    }

    int setHandler(WebSocketServerHandler* handler) override {
        return replaceHandler(handler, [this](WebSocketServerHandler* next) {
            endObjects();
            if (next) mServer = std::make_shared<WebSocketServerManagerImpl>(ioContext(), *this);
            return std::exchange(mHandler, next);
        });
    }
    int start(WebSocketServerSettings* settings) override {
        return postToServer([copy = settings
                                        ? std::make_shared<WebSocketServerSettings>(*settings)
                                        : nullptr](auto& server) { server.start(copy.get()); });
    }
    int stop() override {
        return postToServer([](auto& server) { server.stop(); });
    }
    int send(ConnectionHandle connection, const orv::string& message) override {
        return postToServer([=](auto& server) { server.send(connection, message); });
    }
    int close(ConnectionHandle connection, CloseReason reason) override {
        return postToServer([=](auto& server) { server.close(connection, reason); });
    }

private:
    int postToServer(std::function<void(WebSocketServerManagerImpl&)> work) {
        post([this, work = std::move(work)] {
            if (const auto server = mServer) work(*server);
        });
        return 0;
    }
    void endObjects() override {
        if (const auto server = std::exchange(mServer, nullptr)) server->stop();
    }

    void onOpened(const ConnectionOpenedEvent& event) override {
        fire(mHandler, &WebSocketServerHandler::onConnectionOpened, 0U, event);
    }
    void onClosed(const ConnectionClosedEvent& event) override {
        fire(mHandler, &WebSocketServerHandler::onConnectionClosed, 0U, event);
    }
    void onMessage(const MessageReceivedEvent& event, std::function<void()> heard) override {
        fire(mHandler, &WebSocketServerHandler::onMessageReceived, 0U, event);
        isHeardAtOnce(mHandler) ? heard() : runInProcess(std::move(heard));
    }
    void onState(const ServerStateChangeEvent& event) override {
        fire(mHandler, &WebSocketServerHandler::onServerStateChange, 0U, event);
    }
    void onError(const ErrorEvent& event) override {
        fire(mHandler, &WebSocketServerHandler::onError, 0U, event);
    }

    WebSocketServerHandler* mHandler = nullptr;
    std::shared_ptr<WebSocketServerManagerImpl> mServer;  ///< while there is a handler
};

}  // namespace

WebSocketServerManager* WebSocketServerManager::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<WebSocketServerManagerInterface>(
        phone, "WebSocketServerManagerInterface");
}

}  // namespace Orvane::WebSocketServer
