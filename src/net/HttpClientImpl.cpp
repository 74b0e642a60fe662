#include "HttpClientImpl.h"

#include <openssl/ssl.h>

#include "CurlTrace.h"
#include "CurlURI.h"
#include "ProxyHelper.h"
#include "base/LogSubsystem.h"
#include "phone/PhoneInterface.h"
#include "security/ChainCheck.h"

namespace Orvane {
namespace {

using qesh::CurlTrace::withoutUser;

/// Behind the prefix that all names of verbs share; "" for what is no verb.
std::string methodOf(HTTPClient::EHTTPVerb verb) {
    if (verb < HTTPClient::EHTTPVerbOPTIONS || verb >= HTTPClient::EHTTPVerbMaximum) return {};
    return HTTPClient::toString(verb).substr(std::strlen("EHTTPVerb")).c_str();
}

unsigned optionsFor(TLSVersion version) {
    constexpr unsigned kOld = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1;
    switch (version) {
        case TLSVersion_TLSv1_3:
            return kOld | SSL_OP_NO_TLSv1_2;
        case TLSVersion_TLSv1_2:
            return kOld | SSL_OP_NO_TLSv1_3;
        case TLSVersion_None:
            return kOld | SSL_OP_NO_TLSv1_2 | SSL_OP_NO_TLSv1_3;
        case TLSVersion_Highest:
        case TLSVersion_Default:
            return SSL_OP_NO_SSLv3;
        default:
            return kOld;
    }
}

qesh::CurlHttp::Session::Headers headersOf(const HTTPClient::RequestConfig& config) {
    qesh::CurlHttp::Session::Headers headers{{"Accept", "*/*"}};
    if (!config.userAgent.empty()) headers.emplace_back("User-Agent", config.userAgent.c_str());
    for (const auto& [name, value] : config.customHeaders) {
        headers.emplace_back(name.c_str(), value.c_str());
    }
    if (config.verb != HTTPClient::EHTTPVerbGET && !config.contentType.empty()) {
        headers.emplace_back("Content-Type", config.contentType.c_str());
    }
    return headers;
}

std::string_view bodyOf(const HTTPClient::RequestConfig& config) {
    if (!config.messageBody) return {};
    return {config.messageBody, config.messageLengthInBytes};
}

void fail(HTTPClient::ResponseResult& result, int curlCode = 0,
          HTTPClient::EHTTPError error = HTTPClient::EHTTPUnknownError) {
    result.errorCode = -1;
    result.curlCode = curlCode;
    result.responseCode = error;
}

void take(const qesh::CurlHttp::Result& answer, HTTPClient::ResponseResult& result) {
    if (answer.resultClass != qesh::CurlHttp::Result::Success) {
        fail(result, answer.curlCode, HTTPClient::ConvertErrorCode(answer.resultClass));
        return;
    }
    result.contentType = answer.contentType.value_or("").c_str();
    result.redirectInfo = {answer.redirectCode, answer.redirectCount, answer.effectiveUrl.c_str()};
    result.messageBody = orv::string(answer.body.data(), answer.body.size());
    result.errorCode = 0;
    result.curlCode = 0;
    result.responseCode = answer.statusCode;
}

void chooseProxy(qesh::CurlHttp::Session& session, const char* url, orv::string proxy) {
    orv::string exceptions;
    if (proxy.empty()) {
        proxy = ProxyHelper::getProxyForUrl(url, exceptions, [&] { return session.isOverdue(); });
    }
    if (proxy.empty()) return;
    LOG_AT(Debug, LogSubsystem::PHONE,
           "Proxy server set to " << withoutUser(proxy.view())
                                  << ", exceptions list: " << exceptions << ".");
    session.setProxy(proxy.c_str(), exceptions.c_str());
}

}  // namespace

HttpClientImpl::HttpClientImpl(Phone* phone) : mPhone(PhoneInterface::from(phone)) {}

qesh::CurlHttp HttpClientImpl::serverFor(const char* url, const Config& config) const {
    const SslCipherOptions options = mPhone ? mPhone->sslCipherOptions() : SslCipherOptions();
    qesh::CurlHttp server;
    server.baseUrl = url;
    server.username = config.username.c_str();
    server.password = config.password.c_str();
    server.tls.clientCertificate = config.clientCertificate.c_str();
    server.tls.clientCertificatePassword = config.clientCertificatePassword.c_str();
    server.cipherList =
        (config.cipherSuite.empty() ? options.getCiphers(SslCipherUsage_HTTP) : config.cipherSuite)
            .c_str();
    server.sslOptionMask = optionsFor(config.tlsVersion == TLSVersion_Default
                                          ? options.getTLSVersion(SslCipherUsage_HTTP)
                                          : config.tlsVersion);
    for (const orv::string& key : config.requiredCertPublicKeys) {
        server.requiredCertPublicKeys.emplace_back(key.c_str());
    }
    server.useEmbeddedCert = config.useEmbeddedCert1 || config.useEmbeddedCert2;
    server.enableCookies = config.enableCookies;
    server.cookieFile = config.cookieFile.c_str();
    server.maxResponseSize = config.maxResponseSize;
    return server;
}

HttpClientImpl::Slot HttpClientImpl::open(Slot& slot, const char* url, const Config& config) {
    const std::lock_guard lock(mMutex);
    slot.reset();  // writes its cookies, which the next one may read
    slot = std::make_shared<Session>(serverFor(url, config));
    if (config.useHttp2) slot->setHttpVersion(CURL_HTTP_VERSION_2_0);
    slot->setTimeout(std::chrono::seconds(config.timeoutSeconds));
    slot->setDynamicTimeout(std::chrono::seconds(config.dynamicTimeoutSeconds));
    return slot;
}

void HttpClientImpl::sendMessage(const char* url, const Config& config, Result& result) {
    fail(result);
    if (!url) {
        LOG_AT(Warning, LogSubsystem::PHONE, "Empty URL given for HTTP request");
        return;
    }
    if (methodOf(config.verb).empty()) {
        LOG_AT(Warning, LogSubsystem::PHONE, "Invalid EHTTPVerb given.");
        return;
    }
    if (config.suppressLogging) {
        perform(mMessage, true, url, config, result);
        return;
    }
    const std::string shownUrl = withoutUser(url);
    LOG_AT(Info, LogSubsystem::PHONE, "Sending HTTP request to " << shownUrl << ".");
    perform(mMessage, true, url, config, result);
    if (result.errorCode == 0) {
        LOG_AT(Info, LogSubsystem::PHONE,
               "HTTP request to " << shownUrl << " was successful. Response code: "
                                  << result.responseCode << ".");
    } else {
        LOG_AT(Info, LogSubsystem::PHONE, "HTTP request to " << shownUrl << " has failed.");
    }
}

void HttpClientImpl::startSession(const char* url, const Config& config, Result& result) {
    fail(result);
    if (url && !methodOf(config.verb).empty()) perform(mSession, true, url, config, result);
}

void HttpClientImpl::continueSession(const char* url, const Config& config, Result& result) {
    fail(result);
    if (url && !methodOf(config.verb).empty()) perform(mSession, false, url, config, result);
}

void HttpClientImpl::perform(Slot& slot, bool isNew, const char* url, const Config& config,
                             Result& result) {
    try {
        const Slot session = isNew ? open(slot, url, config) : current(slot);
        if (!session) return;
        session->setTrace(config.verboseLogging && !config.suppressLogging);
        const unsigned accepted = resip::ChainCheck::AnyFailure;
        session->setAcceptedFailures(config.ignoreCertVerification ? accepted : 0);
        session->begin();
        chooseProxy(*session, url, config.overrideProxyAddress);
        // With its "/" even the root is a path, and replaces that of the request before.
        take(session->request(methodOf(config.verb), "/" + qesh::CurlURI(url).path,
                              headersOf(config), bodyOf(config)),
             result);
    } catch (const std::bad_alloc&) {
        fail(result);
        LOG_AT(Info, LogSubsystem::PHONE,
               "HTTP request to " << withoutUser(url)
                                  << " has failed -- bad alloc (response too big?)");
    } catch (const std::exception& error) {
        fail(result);
        LOG_AT(Err, LogSubsystem::PHONE, "HTTP request: " << error.what());
    }
}

HttpClientImpl::Slot HttpClientImpl::current(const Slot& slot) {
    const std::lock_guard lock(mMutex);
    return slot;
}

void HttpClientImpl::abort() {
    const std::lock_guard lock(mMutex);
    for (const Slot& slot : {mMessage, mSession}) {
        if (slot) slot->cancel();
    }
}

}  // namespace Orvane
