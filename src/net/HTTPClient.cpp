#include <orvane/HTTPClient.h>

#include <utility>

#include "HttpClientImpl.h"

namespace Orvane {
namespace {

orv::string textOf(const char* text) {
    return text ? text : "";
}

/// The outputs of the forms without records.
struct Outputs {
    int& errorCode;
    int& responseCode;
    orv::string& contentType;
    orv::string& body;
    HTTPClient::RedirectInfo& redirectInfo;

    /// What a call leaves as it was stays so here too.
    template <typename Call>
    void fill(Call call) {
        HTTPClient::ResponseResult result;
        result.contentType = std::move(contentType);
        result.messageBody = std::move(body);
        result.redirectInfo = std::move(redirectInfo);
        call(result);
        errorCode = result.errorCode;
        responseCode = result.responseCode;
        contentType = std::move(result.contentType);
        body = std::move(result.messageBody);
        redirectInfo = std::move(result.redirectInfo);
    }
};

/// What all forms without records begin with.
HTTPClient::RequestConfig configOf(HTTPClient::EHTTPVerb verb, const char* contentType,
                                   const char* username, const char* password,
                                   const char* clientCertificate,
                                   const char* clientCertificatePassword, const char* messageBody,
                                   unsigned long messageLengthInBytes, bool useEmbeddedCert1,
                                   bool useEmbeddedCert2, bool ignoreCertVerification,
                                   bool enableCookies, const char* cookieFile,
                                   const char* userAgent, const orv::string& proxy) {
    HTTPClient::RequestConfig config;
    config.verb = verb;
    config.contentType = textOf(contentType);
    config.username = textOf(username);
    config.password = textOf(password);
    config.clientCertificate = textOf(clientCertificate);
    config.clientCertificatePassword = textOf(clientCertificatePassword);
    config.messageBody = messageBody;
    config.messageLengthInBytes = static_cast<std::uint32_t>(messageLengthInBytes);
    config.useEmbeddedCert1 = useEmbeddedCert1;
    config.useEmbeddedCert2 = useEmbeddedCert2;
    config.ignoreCertVerification = ignoreCertVerification;
    config.enableCookies = enableCookies;
    config.cookieFile = textOf(cookieFile);
    config.userAgent = textOf(userAgent);
    config.overrideProxyAddress = proxy;
    return config;
}

}  // namespace

HTTPClient::HTTPClient(Phone* phone) : mImpl(std::make_unique<HttpClientImpl>(phone)) {}
HTTPClient::~HTTPClient() = default;

void HTTPClient::HTTPSendMessage(const char* url, const RequestConfig& config,
                                 ResponseResult& result) {
    mImpl->sendMessage(url, config, result);
}

void HTTPClient::StartHTTPSession(const char* url, const RequestConfig& config,
                                  ResponseResult& result) {
    mImpl->startSession(url, config, result);
}

void HTTPClient::DoSessionRequest(const char* url, const RequestConfig& config,
                                  ResponseResult& result) {
    mImpl->continueSession(url, config, result);
}

void HTTPClient::Abort() {
    mImpl->abort();
}

void HTTPClient::HTTPSendMessage(
    EHTTPVerb verb, const char* url, const char* contentType, const char* username,
    const char* password, const char* clientCertificate, const char* clientCertificatePassword,
    const char* messageBody, unsigned long messageLengthInBytes, unsigned long /*reserved*/,
    bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification, bool enableCookies,
    const char* cookieFile, orv::vector<StringPair> customHeaders, bool verboseLogging,
    bool suppressLogging, int& errorCode, int& responseCode, orv::string& responseContentType,
    orv::string& responseBody, RedirectInfo& redirectInfo, const char* userAgent,
    const orv::string& overrideProxyAddress, unsigned long timeoutSeconds,
    unsigned int maxResponseSize, orv::vector<orv::string> requiredCertPublicKeys,
    unsigned long dynamicTimeoutSeconds) {
    RequestConfig config = configOf(verb, contentType, username, password, clientCertificate,
                                    clientCertificatePassword, messageBody, messageLengthInBytes,
                                    useEmbeddedCert1, useEmbeddedCert2, ignoreCertVerification,
                                    enableCookies, cookieFile, userAgent, overrideProxyAddress);
    config.customHeaders = std::move(customHeaders);
    config.verboseLogging = verboseLogging;
    config.suppressLogging = suppressLogging;
    config.timeoutSeconds = static_cast<std::uint32_t>(timeoutSeconds);
    config.maxResponseSize = maxResponseSize;
    config.requiredCertPublicKeys = std::move(requiredCertPublicKeys);
    config.dynamicTimeoutSeconds = static_cast<std::uint32_t>(dynamicTimeoutSeconds);
    Outputs{errorCode, responseCode, responseContentType, responseBody, redirectInfo}.fill(
        [&](ResponseResult& result) { HTTPSendMessage(url, config, result); });
}

void HTTPClient::StartHTTPSession(
    EHTTPVerb verb, const char* url, const char* contentType, const char* username,
    const char* password, const char* clientCertificate, const char* clientCertificatePassword,
    const char* messageBody, unsigned long messageLengthInBytes, unsigned long /*reserved*/,
    bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification, bool enableCookies,
    const char* cookieFile, orv::vector<StringPair> customHeaders, int& errorCode,
    int& responseCode, orv::string& responseContentType, orv::string& responseBody,
    RedirectInfo& redirectInfo, const char* userAgent, const orv::string& overrideProxyAddress,
    unsigned long dynamicTimeoutSeconds) {
    RequestConfig config = configOf(verb, contentType, username, password, clientCertificate,
                                    clientCertificatePassword, messageBody, messageLengthInBytes,
                                    useEmbeddedCert1, useEmbeddedCert2, ignoreCertVerification,
                                    enableCookies, cookieFile, userAgent, overrideProxyAddress);
    config.customHeaders = std::move(customHeaders);
    config.dynamicTimeoutSeconds = static_cast<std::uint32_t>(dynamicTimeoutSeconds);
    Outputs{errorCode, responseCode, responseContentType, responseBody, redirectInfo}.fill(
        [&](ResponseResult& result) { StartHTTPSession(url, config, result); });
}

void HTTPClient::DoSessionRequest(
    EHTTPVerb verb, const char* url, const char* contentType, const char* username,
    const char* password, const char* clientCertificate, const char* clientCertificatePassword,
    const char* messageBody, unsigned long messageLengthInBytes, unsigned long /*reserved*/,
    bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification, bool enableCookies,
    const char* cookieFile, int& errorCode, int& responseCode, orv::string& responseContentType,
    orv::string& responseBody, RedirectInfo& redirectInfo, const char* userAgent,
    const orv::string& overrideProxyAddress) {
    const RequestConfig config = configOf(
        verb, contentType, username, password, clientCertificate, clientCertificatePassword,
        messageBody, messageLengthInBytes, useEmbeddedCert1, useEmbeddedCert2,
        ignoreCertVerification, enableCookies, cookieFile, userAgent, overrideProxyAddress);
    Outputs{errorCode, responseCode, responseContentType, responseBody, redirectInfo}.fill(
        [&](ResponseResult& result) { DoSessionRequest(url, config, result); });
}

HTTPClient::EHTTPError HTTPClient::ConvertErrorCode(int resultClass) {
    switch (resultClass) {
        case qesh::CurlHttp::Result::Success:
            return EHTTPOk;
        case qesh::CurlHttp::Result::NotResolved:
            return EHTTPLookup;
        case qesh::CurlHttp::Result::Refused:
            return EHTTPAuth;
        case qesh::CurlHttp::Result::NotConnected:
            return EHTTPConnect;
        case qesh::CurlHttp::Result::NoEmbeddedCert:
            return EHTTPEmbedded;
        case qesh::CurlHttp::Result::TooLarge:
            return EHTTPResponseTooLarge;
        default:
            return EHTTPUnknownError;
    }
}

orv::string HTTPClient::toString(EHTTPError error) {
    constexpr const char* kNames[] = {"EHTTPOk", "EHTTPLookup", "EHTTPAuth", "EHTTPConnect",
                                      "EHTTPEmbedded"};
    const auto index = static_cast<unsigned>(error);
    return index < std::size(kNames) ? kNames[index] : "EHTTPUnknownError";
}

orv::string HTTPClient::toString(EHTTPVerb verb) {
    constexpr const char* kNames[] = {
        "EHTTPVerbUnparsed", "EHTTPVerbUnknown", "EHTTPVerbInvalid",  "EHTTPVerbOPTIONS",
        "EHTTPVerbGET",      "EHTTPVerbHEAD",    "EHTTPVerbPOST",     "EHTTPVerbPUT",
        "EHTTPVerbDELETE",   "EHTTPVerbTRACE",   "EHTTPVerbCONNECT",  "EHTTPVerbTRACK",
        "EHTTPVerbMOVE",     "EHTTPVerbCOPY",    "EHTTPVerbPROPFIND", "EHTTPVerbPROPPATCH",
        "EHTTPVerbMKCOL",    "EHTTPVerbLOCK",    "EHTTPVerbUNLOCK",   "EHTTPVerbSEARCH"};
    const auto index = static_cast<unsigned>(verb);
    return index < std::size(kNames) ? kNames[index] : "EHTTPVerbMaximum";
}

orv::string HTTPClient::toString(acceptedCertFailures failure) {
    switch (failure) {
        case E_CERT_NOT_YET_VALID:
            return "E_CERT_NOT_YET_VALID";
        case E_CERT_EXPIRED:
            return "E_CERT_EXPIRED";
        case E_CERT_ID_MISMATCH:
            return "E_CERT_ID_MISMATCH";
        case E_CERT_NOT_TRUSTED:
            return "E_CERT_NOT_TRUSTED";
        case E_CERT_OTHER_ERROR:
            return "E_CERT_OTHER_ERROR";
    }
    return "E_CERT_WHATEVER_ERROR";
}

}  // namespace Orvane
