#pragma once

#include <orvane/JsonApiClient.h>

#include <atomic>
#include <set>

#include "JsonApiClientModule.h"
#include "JsonApiClientObserver.h"
#include "JsonApiClientWebSocket.h"
#include "base/json/JsonFunctionSerializer.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"
#include "phone/network/NetworkChangeManagerInterface.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::JsonApi {

/// The line of a phone to a JSON API server, with the log-in there.
class JsonApiClientInterface final
    : public EventSource<int, JsonApiClientHandler, EventSyncHandlerBase>,
      public JsonApiClient,
      public PhoneModule,
      public JsonApiClientModule,
      public EventSyncHandler<NetworkChangeHandler>,
      public JsonApiClientWebSocket::Owner,
      resip::DeadlineTimerHandler {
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

    // ---- For a module that leads the line. Carried out in order with the calls of JsonApiClient.

    /// Worker only. Null: nobody.
    void setObserver(JsonApiClientObserver* observer) { mObserver = observer; }
    /// Connects as `connect` does. Gives the number by which the observer knows the line.
    unsigned dial(const JsonApiClientSettings& settings);
    /// Ends a line that is of no use, and does not wait until the next attempt is due.
    void redial();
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
    enum class Login { None, Asked, Done, Leaving };

    template <typename Work>
    int post(Work work);
    void dial(unsigned number);
    void hangUp();
    void changeLine(unsigned line);
    void tellStatus();
    void askLogin(const orv::string& authToken, const orv::string& realm);
    void askLogout();
    void tellSession(Session session);
    template <typename Member, typename Event>
    void fire(const char* name, Member member, int handle, const Event& event);

    void onLine(State state, unsigned line, unsigned dial) override;
    void onMessage(const rapidjson::Value& message) override;
    void onLineError(const std::string& text) override;
    void processIncoming(const rapidjson::Value& function) override;
    int onNetworkChange(const NetworkChangeEvent& event) override;
    void onTimer(unsigned short, void*) override;  // the log-in has no answer

    PhoneInterface* const mPhone;
    NetworkChangeManagerInterface* const mNetwork;
    std::shared_ptr<JsonApiClientWebSocket> mWebSocket;  ///< from the first `connect` on
    std::set<JsonApiClientModule*> mModules;
    JsonApiClientObserver* mObserver = nullptr;
    JsonApiClientSettings mSettings;
    State mState = State::Closed;
    std::atomic<unsigned> mLine{0};   ///< the connection that is open
    std::atomic<unsigned> mDials{0};  ///< counts
    Login mLogin = Login::None;
    resip::DeadlineTimer mLoginPatience;
    orv::string mSilentServer;  ///< of which the application has been told
    bool mIsSilent = false;     ///< the application has asked for an end without an event
    bool mDropsMessages = false;
    unsigned mJsonApiUser = kNobody;
    static constexpr unsigned kNobody = 0xFFFFFFFF;

    std::atomic<std::uint16_t> mServerHandle{0};
    std::atomic<std::uint16_t> mNextHandle;
};

}  // namespace Orvane::JsonApi
