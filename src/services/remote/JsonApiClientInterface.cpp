#include "JsonApiClientInterface.h"

#include <stdexcept>

#include "base/APILogger.h"
#include "base/Random.h"
#include "base/json/ReadMember.h"
#include "services/websocket/WebSocketRecords.h"

namespace Orvane::JsonApi {
namespace {

constexpr int kPingSeconds = 45;
constexpr std::uint32_t kLoginPatienceMs = 30'000;
constexpr const char* kServer = "JsonApiServer";

template <typename... Members>
Json::JsonDataPtr write(const char* function, const std::pair<const char*, Members>&... members) {
    Json::JsonDataPtr message;
    Json::JsonFunctionSerializer writer(message, false, kServer, function, false);
    (Json::WriteMember(writer, members.first, members.second), ...);
    writer.finalize();
    return message;
}

/// One number for two, another for each pair (Szudzik). Numbers of the same sign give one that is
/// not negative.
std::uint32_t pairOf(std::int16_t x, std::int16_t y) {
    const auto natural = [](std::int32_t value) {
        return static_cast<std::uint32_t>(value < 0 ? -2 * value - 1 : 2 * value);
    };
    const std::uint32_t a = natural(x);
    const std::uint32_t b = natural(y);
    const std::uint32_t half = (a < b ? b * b + a : a * a + a + b) / 2;
    return (x < 0) == (y < 0) ? half : ~half;
}

}  // namespace

JsonApiClientInterface::JsonApiClientInterface(PhoneInterface* phone)
    : EventSource(phone->getSdkReactor()),
      mPhone(phone),
      mNetwork(
          dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(phone))),
      mLoginPatience(phone->getSdkReactor()),
      mNextHandle(static_cast<std::uint16_t>(resip::Random::getCryptoRandom())) {
    phone->addUnpumpedQueue(callbackFifo());
    mNetwork->addSdkObserver(this);
}

void JsonApiClientInterface::Release() {
    mNetwork->removeSdkObserver(this);
    if (mWebSocket) mWebSocket->end();
    delete this;
}

template <typename Work>
int JsonApiClientInterface::post(Work work) {
    mPhone->getSdkReactor()->post(resip::makeStaticReadCallback(std::move(work)));
    return 0;
}

// ---- The connection

int JsonApiClientInterface::connect(const orv::string& serverUri) {
    if (serverUri.empty()) throw std::invalid_argument("Empty serverUri!");
    dial({serverUri, false});
    return 0;
}

unsigned JsonApiClientInterface::dial(const JsonApiClientSettings& settings) {
    const unsigned number = ++mDials;
    post([=, this] {
        mSettings = settings;
        dial(number);
    });
    return number;
}

int JsonApiClientInterface::configureDefaultSettings(const JsonApiClientSettings& settings) {
    return post([=, this] { mSettings = settings; });
}

int JsonApiClientInterface::enable() {
    return post([this, number = ++mDials] { dial(number); });
}

void JsonApiClientInterface::dial(unsigned number) {
    if (mPhone->isReleasing()) return;
    if (!mWebSocket) {
        mWebSocket = std::make_shared<JsonApiClientWebSocket>(mPhone->getSdkReactor(), *this);
    }
    WebSocket::WebSocketSettings settings;
    settings.webSocketURL = mSettings.serverUri;
    settings.certMode =
        mSettings.ignoreCertVerification ? WebSocket::CertMode_None : WebSocket::CertMode_Peer;
    settings.pingIntervalSeconds = kPingSeconds;
    settings.sendImmediatePing = false;
    settings.isLoginRequired = false;  // the log-in is a message like others
    settings.logPayload = false;       // "suppressLog" decides
    mIsSilent = false;
    if (mState == State::Closed) mState = State::Connecting;
    mWebSocket->connect(WebSocket::withPhoneTls(settings, mPhone->sslCipherOptions()), number);
}

void JsonApiClientInterface::redial() {
    post([this] {
        if (mWebSocket && mState != State::Connecting) mWebSocket->redial();
    });
}

int JsonApiClientInterface::disconnect() {
    return post([this] {
        // Who asks for the end hears of it, also when there is nothing to end.
        if (mState == State::Closed && !mIsSilent) tellStatus();
        hangUp();
    });
}

int JsonApiClientInterface::shutdown() {
    return post([this] {
        mIsSilent = true;
        hangUp();
    });
}

void JsonApiClientInterface::hangUp() {
    changeLine(0);
    if (mWebSocket) mWebSocket->disconnect();
}

void JsonApiClientInterface::changeLine(unsigned line) {
    if (mLine.exchange(line) == line) return;
    mLogin = Login::None;
    mLoginPatience.cancel();
    mJsonApiUser = kNobody;
    tellSession(Session::Ended);
}

int JsonApiClientInterface::onNetworkChange(const NetworkChangeEvent&) {
    if (mWebSocket) mWebSocket->redial();
    return 0;
}

void JsonApiClientInterface::onLine(State state, unsigned line, unsigned dial) {
    mState = state;
    changeLine(line);
    if (mObserver) mObserver->onLine(state, dial);
    if (!mIsSilent) tellStatus();
}

void JsonApiClientInterface::tellStatus() {
    constexpr int kStatus[] = {
        StatusChangedEvent::Status_Disconnected, StatusChangedEvent::Status_Connecting,
        StatusChangedEvent::Status_Connected, StatusChangedEvent::Status_Failed};
    fire("onStatusChanged", &JsonApiClientHandler::onStatusChanged,
         mState == State::Closed ? -1 : 1, StatusChangedEvent{kStatus[static_cast<int>(mState)]});
}

void JsonApiClientInterface::onLineError(const std::string& text) {
    mPhone->fireError("JsonApiClient", text.c_str());
}

void JsonApiClientInterface::tellSession(Session session) {
    for (JsonApiClientModule* module : std::vector(mModules.begin(), mModules.end())) {
        if (mModules.contains(module)) module->onSession(session);
    }
}

// ---- Messages

bool JsonApiClientInterface::send(const Json::JsonDataPtr& message) {
    if (mLine) mWebSocket->send(message, mLine);
    return mLine != 0;
}

void JsonApiClientInterface::onMessage(const rapidjson::Value& message) {
    if (mDropsMessages) return;
    auto* const module = dynamic_cast<JsonApiClientModule*>(
        mPhone->getInterfaceByName(message["moduleId"].GetString()));
    if (module) module->processIncoming(message["functionObject"]);
}

void JsonApiClientInterface::dropIncomingJsonMessages(bool drop) {
    post([=, this] {
        LOG_AT(Stack, LogSubsystem::REMOTE_CONTROL,
               "JsonApiClientInterface::dropIncomingJsonMessagesImpl(): "
                   << this << " drop message enable: " << drop);
        mDropsMessages = drop;
    });
}

void JsonApiClientInterface::processIncoming(const rapidjson::Value& function) {
    std::string name;
    Json::ReadMember(function, "functionName", name);
    LOG_AT(Stack, LogSubsystem::REMOTE_CONTROL,
           "JsonApiClientInterface::processIncomingImpl(): " << this << " triggering " << name);
    bool success = false;
    Json::ReadMember(function, "success", success);
    if (name == "onLoginResult") {
        std::uint32_t serverHandle = mServerHandle;
        Json::ReadMember(function, "serverGeneratedHandle", serverHandle);
        Json::ReadMember(function, "jsonApiUser", mJsonApiUser);
        mServerHandle = static_cast<std::uint16_t>(serverHandle);
        mLogin = success ? Login::Done : Login::None;
        mLoginPatience.cancel();
        mSilentServer = {};
        tellSession(Session::LoginAnswered);
        if (mObserver) mObserver->onLogin(success);
        fire("onLoginResult", &JsonApiClientHandler::onLoginResult, 1, LoginResultEvent{success});
    } else if (name == "onLogoutResult") {
        if (mLogin != Login::Asked) mLogin = Login::None;  // or the next user is on his way
        mJsonApiUser = kNobody;
        if (mObserver) mObserver->onLogout(success);
        fire("onLogoutResult", &JsonApiClientHandler::onLogoutResult, 1,
             LogoutResultEvent{success});
    }
}

template <typename Member, typename Event>
void JsonApiClientInterface::fire(const char* name, Member member, int handle, const Event& event) {
    LOG_API_EVENT(std::string("JsonApiClientHandler::") + name, "handle: %d", handle);
    fireEvent(name, member, 0, handle, event);
}

// ---- The log-in

int JsonApiClientInterface::login(const orv::string& authToken, const orv::string& realm) {
    return post([=, this] { askLogin(authToken, realm); });
}

void JsonApiClientInterface::askLogin(const orv::string& authToken, const orv::string& realm) {
    if (mLogin == Login::Asked || mLogin == Login::Done) return;
    if (send(write("login", std::pair("authToken", authToken), std::pair("realm", realm)))) {
        mLogin = Login::Asked;
        mLoginPatience.expires_from_now(kLoginPatienceMs);
        mLoginPatience.async_wait(this, 0, nullptr);
        tellSession(Session::LoginAsked);
    } else {
        fire("onLoginResult", &JsonApiClientHandler::onLoginResult, -1, LoginResultEvent{false});
    }
}

void JsonApiClientInterface::onTimer(unsigned short, void*) {
    mLogin = Login::None;  // he may ask again
    if (std::exchange(mSilentServer, mSettings.serverUri) != mSettings.serverUri) {
        onLineError(std::string(mSettings.serverUri) + " does not answer the log-in");
    }
    if (mObserver) mObserver->onLoginSilence();
    fire("onLoginResult", &JsonApiClientHandler::onLoginResult, 1, LoginResultEvent{false});
}

int JsonApiClientInterface::logout() {
    return post([this] { askLogout(); });
}

void JsonApiClientInterface::askLogout() {
    const bool isIn = mLogin == Login::Done || mLogin == Login::Leaving;
    const char* const obstacle = !isIn                     ? "currently not logged in"
                                 : mJsonApiUser == kNobody ? "json api user not set"
                                                           : nullptr;
    if (!obstacle) {
        send(write("logout", std::pair("jsonApiUser", mJsonApiUser)));
        mLogin = Login::Leaving;
        return;
    }
    LOG_AT(Stack, LogSubsystem::REMOTE_CONTROL,
           "JsonApiClientInterface::logoutImpl(): ignoring logout request as "
               << obstacle << ", connection handle: " << (mLine ? 1 : -1)
               << " json api user: " << mJsonApiUser);
}

unsigned int JsonApiClientInterface::generateHandle() {
    for (;;) {
        const std::uint32_t handle = pairOf(static_cast<std::int16_t>(mServerHandle.load()),
                                            static_cast<std::int16_t>(mNextHandle++));
        if (handle != 0 && handle != 0xFFFFFFFF) return handle;
    }
}

JsonApiClient* JsonApiClient::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<JsonApiClientInterface>(phone, "JsonApiClient");
}

}  // namespace Orvane::JsonApi
