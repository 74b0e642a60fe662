/*
 * Takes one connector from its settings to an open line to the conference service and tells the
 * application how that goes. connectToService() starts mLogin, which asks back for the token
 * request and later hands over the token. The service's address then comes from the join URL or
 * from the orchestration server, and connectTo() dials it. Status changes of the connection feed
 * mConferences first and, where they are news, the application. Each step reads mSettings afresh,
 * so the settings have to be in place before connecting.
 */
#include "ConferenceConnectorImpl.h"

#include <openssl/sha.h>

#include "JoinRequest.h"
#include "net/JwtUtils.h"

namespace Orvane::ConferenceConnector {

using namespace CloudConnector;

namespace {

// The same name goes into the orchestration query and the connection's list of services, so the
// address asked for and the service registered stay in step.
constexpr const char* kService = "confbridge";

// Gives 64 hexadecimal characters for the 32 bytes of the digest. Empty text has a digest too, so
// the result is never empty.
std::string sha256(std::string_view text) {
    unsigned char digest[SHA256_DIGEST_LENGTH];
    ::SHA256(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    // The length is passed along because the digest is binary: a zero byte in it must not end the
    // data early.
    return resip::Data(reinterpret_cast<const char*>(digest), sizeof digest).hex().toString();
}

/// PEM text of a public key that may come without its first and last line.
std::optional<orv::string> pemOf(const orv::string& key) {
    constexpr std::string_view kBegin = "-----BEGIN PUBLIC KEY-----";
    constexpr std::string_view kEnd = "-----END PUBLIC KEY-----";
    constexpr std::size_t kLine = 64;
    std::string body(key);
    // Line breaks go first, so that a key on one line and a key wrapped with LF or CRLF look the
    // same to the steps below.
    std::erase_if(body, [](char c) { return c == '\r' || c == '\n'; });
    if (body.starts_with(kBegin)) body.erase(0, kBegin.size());
    // find() gives npos when the last line is absent; min() turns that into the size, where
    // erase() removes nothing. With npos itself erase() would throw std::out_of_range. Text after
    // the end marker goes as well.
    body.erase(std::min(body.find(kEnd), body.size()));
    std::string pem = std::string(kBegin) + '\n';
    // Wraps the body at 64 characters: one of 124 becomes a line of 64 and a line of 60.
    for (std::size_t i = 0; i < body.size(); i += kLine) pem += body.substr(i, kLine) + '\n';
    pem += kEnd;
    // The steps above take whatever characters they get, so this is where a key that cannot be
    // parsed is turned down.
    if (!JwtUtils::createPublicECkey(pem)) return std::nullopt;
    return orv::string(pem);
}

}  // namespace

// mLogin receives *this before mConferences is built, as members are made in the order of their
// declaration. It must therefore not call its owner from its constructor.
ConferenceConnectorImpl::ConferenceConnectorImpl(ConferenceConnectorInterface& module,
                                                 ConferenceConnectorHandle handle)
    : mModule(module),
      mHandle(handle),
      mLogin(&module.phone(), *this, "ConferenceConnectorImpl"),
      mConferences(module, handle) {}

ConferenceConnectorImpl::~ConferenceConnectorImpl() {
    LOG_AT(
        Debug, LogSubsystem::CONF_CONNECTOR,
        "ConferenceConnectorImpl::~ConferenceConnectorImpl(): " << this << " handle: " << mHandle);
    // The log-in stops first, as the callbacks given to it hold a bare `this`. The conferences end
    // next, while the line has not yet been closed.
    mLogin.stop();
    mConferences.end();
    if (mConnection) mConnection->disconnect();
}

void ConferenceConnectorImpl::setConnectionSettings(const ConferenceConnectorSettings& settings) {
    std::optional<orv::string> key = settings.authServerApiKey;
    // An empty key skips the check and is stored as it is; only a key with content has to be
    // readable.
    if (!key->empty()) key = pemOf(*key);
    if (!key) {
        mModule.phone().fireError("ConferenceConnectorManager",
                                  "authServerApiKey is no public key");
        return;
    }
    mSettings = settings;
    // Replaces the key just copied, so tokenRequest() passes on PEM text with both marker lines,
    // or an empty string, whatever form the application gave.
    mSettings.authServerApiKey = *key;
}

void ConferenceConnectorImpl::connectToService() {
    // Forgetting the last status lets the outcome of this attempt be told even when it equals the
    // previous one, such as a second ConnFailure in a row.
    mTold.reset();
    if (mSettings.username.empty() || mSettings.authServerUrl.empty()) {
        return fire(mSettings.orchestrationServerUrl, ServiceConnectionStatus_AuthFailure,
                    "missing auth username or authServerUrl");
    }
    mLogin.start();
}

void ConferenceConnectorImpl::disconnectFromService() {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::disconnectService(): conference-handle: "
               << mHandle << " server-connection: " << mConnection.get());
    mTold.reset();
    // Stopped before the line is closed, so that a log-in under way does not go on to dial.
    mLogin.stop();
    if (mConnection) {
        mConnection->disconnect();
    } else {
        // Without a connection there is nothing that could report the end, so it is fired here.
        // Otherwise the news comes through handleCloudServerConnectionStatusChanged(), where the
        // cleared mTold lets it pass.
        fire(mSettings.orchestrationServerUrl, ServiceConnectionStatus_Disconnected);
    }
}

void ConferenceConnectorImpl::dropIncomingJsonMessages(bool drop) {
    // The wish is not stored: before the first connection exists the call has no effect.
    if (!mConnection) return;
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::dropIncomingJsonMessages(): "
               << this << " handle: " << mHandle << " drop message enable: " << drop);
    mConnection->dropIncomingJsonMessages(drop);
}

void ConferenceConnectorImpl::fire(const orv::string& serverUri, ServiceConnectionStatus status,
                                   const std::string& text, const orv::string& token) {
    // Recorded for every status sent, also for those that do not come from the connection, so that
    // the status callback compares with what was really told last. This method itself holds
    // nothing back.
    mTold = status;
    mModule.fire("onServiceConnectionStatusChanged",
                 &ConferenceConnectorHandler::onServiceConnectionStatusChanged, mHandle,
                 ServiceConnectionStatusEvent{serverUri, status, text, {token}});
}

// ---- The log-in

AuthRequest ConferenceConnectorImpl::tokenRequest() {
    // authServerUrl is a plain prefix, so a slash at its end would be doubled. With
    // AuthType_Password the password goes out as given; for any other type its SHA-256 digest in
    // hexadecimal takes its place.
    AuthRequest request{.url = std::string(mSettings.authServerUrl) + "/login_v2",
                        .username = std::string(mSettings.username),
                        .password = mSettings.authType == AuthType_Password
                                        ? std::string(mSettings.password)
                                        : sha256(mSettings.password.view()),
                        .serverPublicKey = std::string(mSettings.authServerApiKey),
                        .ignoreCertVerification = mSettings.ignoreCertVerification,
                        .timeoutSeconds = mSettings.authenticationTimeoutSeconds};
    if (!mSettings.joinUrl.empty()) request.resources.emplace_back(mSettings.joinUrl);
    return request;
}

void ConferenceConnectorImpl::onTokenRefused(const AuthRequest::Result& result) {
    LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::connectToServices(): connector: "
               << mHandle << " failure connecting to service, error-code: " << result.code
               << " error-details: " << result.error);
    // Only the code Refused becomes AuthFailure. Whatever else went wrong is told as ConnFailure,
    // so that the application does not take it for wrong credentials.
    fire(mSettings.authServerUrl,
         result.code == AuthRequest::Result::Refused ? ServiceConnectionStatus_AuthFailure
                                                     : ServiceConnectionStatus_ConnFailure,
         result.error);
}

void ConferenceConnectorImpl::onToken(const std::string& token) {
    if (mSettings.joinUrl.empty()) {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::connectToServices(): connector: "
                   << mHandle << " joinUrl needs to be initialized, do first-time connect");
        return askOrchestration(token);
    }
    const JoinRequest request{std::string(mSettings.joinUrl), token,
                              mSettings.ignoreCertVerification,
                              mSettings.orchestrationTimeoutSeconds};
    // The callbacks may run after this method has returned, so they hold copies of the request and
    // the token.
    mLogin.run<JoinRequest::Result>(
        [=](CloudRequests& requests) { return request.send(requests); },
        [=, this](const JoinRequest::Result& result) { onJoinAnswer(result, token); });
}

void ConferenceConnectorImpl::onJoinAnswer(const JoinRequest::Result& result,
                                           const std::string& token) {
    // The address is looked at first, so it wins whatever else the result says.
    if (!result.webSocketUrl.empty()) return connectTo(result.webSocketUrl, token);
    if (result.hasTimedOut) {
        LOG_AT(Warning, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::connectToServices(): connector: "
                   << mHandle << " timed out connecting to service.");
        // A timeout ends the attempt instead of falling back on orchestration. The log-in is
        // finished as failed before the application hears of it, as in the other failures after
        // the token.
        mLogin.finish(false);
        return fire(mSettings.joinUrl, ServiceConnectionStatus_Destroyed);
    }
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::connectToServices(): connector: "
               << mHandle << " user has never logged into this server, do first-time connect for: "
               << mSettings.username << " joinUrl: " << mSettings.joinUrl);
    // An answer with neither address nor timeout is no failure yet: orchestration gets its turn
    // with the same token.
    askOrchestration(token);
}

void ConferenceConnectorImpl::askOrchestration(const std::string& token) {
    mLogin.locate({.url = std::string(mSettings.orchestrationServerUrl),
                   .token = token,
                   .services = {{mSettings.regionCode, kService}},
                   .ignoreCertVerification = mSettings.ignoreCertVerification,
                   .timeoutSeconds = mSettings.orchestrationTimeoutSeconds},
                  [=, this](const OrchestrationRequest::Result& result) {
                      // Only the first server is used; the others are not tried if dialling it
                      // fails. The test for an empty list guards the index.
                      if (!result.servers.empty()) return connectTo(result.servers[0].uri, token);
                      LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
                             "ConferenceConnectorImpl::doFirstTimeConnect(): connector: "
                                 << mHandle << " service urls not populated, region: "
                                 << mSettings.regionCode << " service: " << kService
                                 << " trigger connection failure, error: " << result.error);
                      mLogin.finish(false);
                      fire(mSettings.orchestrationServerUrl, ServiceConnectionStatus_ConnFailure,
                           result.error);
                  });
}

void ConferenceConnectorImpl::onSilence(const std::string& error) {
    fire(mSettings.orchestrationServerUrl, ServiceConnectionStatus_ConnFailure, error);
}

// ---- The line

void ConferenceConnectorImpl::connectTo(const orv::string& address, const std::string& token) {
    constexpr std::string_view kPath = "/jsonApi";
    // A view into mSettings, so trimming it leaves the stored URL as it was. "host/jsonApi" gives
    // the realm "host"; a URL without that ending is used whole.
    std::string_view realm = mSettings.orchestrationServerUrl.view();
    if (realm.ends_with(kPath)) realm.remove_suffix(kPath.size());
    // The connection is made once and dialled again later, so the service is registered with the
    // region that was set at the first dial.
    if (!mConnection) {
        LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::doFirstTimeConnect(): connector: "
                   << mHandle
                   << " cloud server connection never initialized, create connection for service: "
                   << kService);
        // The observer base is private, so the conversion has to happen here inside the class;
        // make_shared could not do it from a plain *this.
        CloudServerConnectionObserver& observer = *this;
        mConnection = std::make_shared<CloudServerConnection>(&mModule.phone(), observer);
        mConnection->addService({mSettings.regionCode, kService});
    }
    const bool isDialled =
        mConnection->connect(address, token, realm, mSettings.ignoreCertVerification) == 0;
    // Zero from connect() only means that dialling began. Whether the line comes up is told later
    // through the status callback.
    mLogin.finish(isDialled);
    if (!isDialled) fire(address, ServiceConnectionStatus_ConnFailure, "no address of the service");
}

void ConferenceConnectorImpl::onNoNetwork() {
    if (mConnection) mConnection->disconnect();
    fire(mSettings.authServerUrl, ServiceConnectionStatus_ConnFailure, "no available network");
}

void ConferenceConnectorImpl::onOtherAddress() {
    // Nothing is fired here; what the closing brings reaches the application through the status
    // callback.
    if (mConnection) mConnection->disconnect();
}

void ConferenceConnectorImpl::handleCloudServerConnectionStatusChanged(
    CloudServerConnection& connection, Status status) {
    LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
           "ConferenceConnectorImpl::handleCloudServerConnectionStatusChanged(): "
               << this << " callback-connection: " << &connection
               << " callback-status: " << nameOf(status) << " conference-handle: " << mHandle
               << " service-uri: " << connection.getServerUrl());
    // The conferences learn of each change before the checks below, which may keep it from the
    // application. For them, every status but Connected means that the line is gone.
    if (status != Status::Connected) {
        mConferences.disconnect();
    } else if (PhoneInterface* const service = connection.phone()->get()) {
        mConferences.connect(*service);
    }
    if (mLogin.isWaiting() || status > Status::AuthFailure) return;
    // The cast holds only while both enums give the same numbers to the states up to AuthFailure.
    const auto news = static_cast<ServiceConnectionStatus>(status);
    if (news == mTold) return;  // another attempt with the same end
    // The token travels only with Connected; other events carry an empty one.
    fire(connection.getServerUrl(), news, {},
         status == Status::Connected ? connection.getAuthToken() : orv::string());
}

}  // namespace Orvane::ConferenceConnector
