#pragma once

#include <orvane/JsonApiClient.h>

#include <atomic>
#include <set>

#include "JsonApiClientModule.h"
#include "JsonApiClientWebSocket.h"
#include "base/json/JsonFunctionSerializer.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"
#include "phone/network/NetworkChangeManagerInterface.h"

namespace Orvane::JsonApi {

/// The line of a phone to a JSON API server, with the log-in there. Other modules observe it with
/// `addObserver` as an EventSyncHandler<JsonApiClientHandler>.
class JsonApiClientInterface final
    : public EventSource<int, JsonApiClientHandler, EventSyncHandlerBase>,
      public JsonApiClient,
      public PhoneModule,
      public JsonApiClientModule,
      public EventSyncHandler<NetworkChangeHandler>,
      public JsonApiClientWebSocket::Owner {
public:
    explicit JsonApiClientInterface(PhoneInterface* phone);

    // ---- For the proxies.

    /// Any thread. What is sent now is lost otherwise.
    bool isOpen() const { return mLine != 0; }
    /// Worker only. False without a connection.
    bool send(const Json::JsonDataPtr& message);
    /// Worker only. Tells the module of sessions from now on.
    void join(JsonApiClientModule* module) { mModules.insert(module); }
    void leave(JsonApiClientModule* module) { mModules.erase(module); }

    /// What comes is dropped meanwhile.
    void dropIncomingJsonMessages(bool drop);

    // ---- JsonApiClient

    int process(int timeout) override { return EventSource::process(timeout); }
    void interruptProcess() override { EventSource::interruptProcess(); }
    using EventSource::setHandler;
    int setHandler(JsonApiClientHandler* handler) override { return setHandler(0, handler); }
    int connect(const orv::string& serverUri) override;
    int shutdown() override;
    int login(const orv::string& authToken, const orv::string& realm) override;
    int logout() override;
    int configureDefaultSettings(const JsonApiClientSettings& settings) override;
    int enable() override;
    int disconnect() override;
    unsigned int generateHandle() override;

    // ---- PhoneModule

    void PreRelease() override { hangUp(); }
    bool PreReleaseCompleted() override { return mState == State::Closed; }
    void Release() override;

private:
    using State = JsonApiClientWebSocket::State;
    enum class Login { None, Asked, Done };

    template <typename Work>
    int post(Work work);
    void dial();
    void hangUp();
    void changeLine(unsigned line);
    void askLogin(const orv::string& authToken, const orv::string& realm);
    void askLogout();
    void tellSession(Session session);
    template <typename Member, typename Event>
    void fire(const char* name, Member member, int handle, const Event& event);

    void onLine(State state, unsigned line) override;
    void onMessage(const rapidjson::Value& message) override;
    void onLineError(const std::string& text) override;
    void processIncoming(const rapidjson::Value& function) override;
    int onNetworkChange(const NetworkChangeEvent& event) override;

    PhoneInterface* const mPhone;
    NetworkChangeManagerInterface* const mNetwork;
    std::shared_ptr<JsonApiClientWebSocket> mWebSocket;  ///< from the first `connect` on
    std::set<JsonApiClientModule*> mModules;
    JsonApiClientSettings mSettings;
    State mState = State::Closed;
    std::atomic<unsigned> mLine{0};  ///< the connection that is open
    Login mLogin = Login::None;
    bool mIsSilent = false;  ///< the application has asked for an end without an event
    bool mDropsMessages = false;
    unsigned mJsonApiUser = kNobody;
    static constexpr unsigned kNobody = 0xFFFFFFFF;

    std::atomic<std::uint16_t> mServerHandle{0};
    std::atomic<std::uint16_t> mNextHandle;
};

}  // namespace Orvane::JsonApi
