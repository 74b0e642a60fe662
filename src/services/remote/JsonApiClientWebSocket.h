#pragma once

#include <memory>

#include "base/json/JsonData.h"
#include "phone/AsioHolder.h"
#include "reactor/Reactor.h"
#include "services/websocket/WebSocketStateMachine.h"

namespace Orvane::JsonApi {

/// The WebSocket of a JSON API client. It lives on a thread of its own: those of the phone may be
/// waiting for an answer from here. Called on the worker.
class JsonApiClientWebSocket final : public std::enable_shared_from_this<JsonApiClientWebSocket>,
                                     WebSocket::WebSocketStateMachineListener {
public:
    enum class State { Closed, Connecting, Open, Failed };

    /// Hears everything on the worker.
    class Owner {
    public:
        /// `line` counts the connections, and is 0 while there is none. `dial` is the number of the
        /// latest `connect` that this line serves.
        virtual void onLine(State state, unsigned line, unsigned dial) = 0;
        virtual void onMessage(const rapidjson::Value& message) = 0;
        virtual void onLineError(const std::string& text) = 0;

    protected:
        ~Owner() = default;
    };

    JsonApiClientWebSocket(resip::Reactor* worker, Owner& owner);

    /// Dials, unless there is or will be a line to this address. A line to another one is closed.
    void connect(const WebSocket::WebSocketSettings& settings, unsigned dial);
    /// Closed is reported when the socket has closed, or after a second.
    void disconnect();
    /// Drops what was meant for an earlier line.
    void send(const Json::JsonDataPtr& message, unsigned line);
    void redial();

    /// The owner ends, and hears nothing any more. Ends the thread.
    void end();

private:
    template <typename Work>
    void post(Work work);
    template <typename Tell>
    void tell(Tell tell);
    void report(State state, unsigned dial);
    void reportClosed();
    void dial(const WebSocket::WebSocketSettings& settings, unsigned number);
    void write(const Json::JsonDataPtr& message);

    void onStateTransition(WebSocket::WebSocketStateId previous, WebSocket::WebSocketStateId next,
                           int reason) override;
    void onLogin() override {}
    void onLoginResponse(const WebSocket::WebSocketMessage& message) override {
        onMessage(message);
    }
    void onMessage(const WebSocket::WebSocketMessage& message) override;
    void onPing() override { mMachine->sendPing(); }
    bool isRetryAllowed(std::uint16_t) override { return true; }
    void onClosed() override { reportClosed(); }
    void onError(const std::string& text) override;

    resip::Reactor* const mWorker;
    Owner* mOwner;  ///< worker

    const std::shared_ptr<AsioHolder> mAsio = AsioHolder::create();
    // Its thread:
    std::unique_ptr<WebSocket::WebSocketStateMachine> mMachine;
    AsioTimer mGoodbye;
    unsigned mLine = 0;
    unsigned mDial = 0;
    std::optional<unsigned> mClosing;  ///< the dial whose line says goodbye
};

}  // namespace Orvane::JsonApi
