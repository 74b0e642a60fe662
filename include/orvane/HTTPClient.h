#pragma once

#include <orvane/Export.h>
#include <orvane/SslCipherOptions.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>
#include <memory>

namespace Orvane {

class HttpClientImpl;
class Phone;

/// Makes HTTP requests. Each call returns when the transfer has ended.
///
/// `HTTPSendMessage` stands for itself. `StartHTTPSession` keeps its connection, login and cookies
/// for the `DoSessionRequest`s that follow. One call of each kind at a time; a further client
/// serves a further thread.
class ORVANE_API HTTPClient {
public:
    enum EHTTPVerb : int {
        EHTTPVerbUnparsed = 0,
        EHTTPVerbUnknown,
        EHTTPVerbInvalid,
        EHTTPVerbOPTIONS,  ///< sent as a GET, as are all but GET, HEAD, POST, PUT, DELETE and MKCOL
        EHTTPVerbGET,
        EHTTPVerbHEAD,
        EHTTPVerbPOST,
        EHTTPVerbPUT,
        EHTTPVerbDELETE,
        EHTTPVerbTRACE,
        EHTTPVerbCONNECT,
        EHTTPVerbTRACK,
        EHTTPVerbMOVE,
        EHTTPVerbCOPY,
        EHTTPVerbPROPFIND,
        EHTTPVerbPROPPATCH,
        EHTTPVerbMKCOL,
        EHTTPVerbLOCK,
        EHTTPVerbUNLOCK,
        EHTTPVerbSEARCH,
        EHTTPVerbMaximum
    };

    enum EHTTPError : int {
        EHTTPOk = 0,
        EHTTPLookup = 1,  ///< the name of the host or proxy was not found
        EHTTPAuth = 2,    ///< a certificate, a cipher or the login was refused
        EHTTPConnect = 3,
        EHTTPEmbedded = 4,
        EHTTPUnknownError = 5,
        EHTTPResponseTooLarge = 6
    };

    /// What may be wrong with a server's certificate.
    enum acceptedCertFailures : unsigned int {
        E_CERT_NOT_YET_VALID = 1,
        E_CERT_EXPIRED = 2,
        E_CERT_ID_MISMATCH = 4,
        E_CERT_NOT_TRUSTED = 8,
        E_CERT_OTHER_ERROR = 16
    };

    /// A header's name and value.
    struct StringPair {
        orv::string first;
        orv::string second;
    };

    struct RedirectInfo {
        int redirectCode = 0;  ///< 301 if a redirect was for good
        int redirectCount = 0;
        orv::string redirectUrl;  ///< where they led
    };

    struct RequestConfig {
        EHTTPVerb verb = EHTTPVerbUnparsed;
        orv::string contentType;
        orv::string username;
        orv::string password;
        orv::string clientCertificate;  ///< a PKCS#12 file with certificate and key
        orv::string clientCertificatePassword;
        const char* messageBody = nullptr;  ///< stays the caller's
        std::uint32_t messageLengthInBytes = 0;
        std::uint32_t reserved = 0;
        TLSVersion tlsVersion = TLSVersion_Default;  ///< as the phone has it
        orv::string cipherSuite;                     ///< for OpenSSL; "": as the phone has it
        bool useEmbeddedCert1 = false;  ///< there are none: HTTPS requests with these fail
        bool useEmbeddedCert2 = false;
        bool ignoreCertVerification = false;
        bool enableCookies = false;
        orv::string cookieFile;  ///< read and written; "" keeps cookies with the session
        orv::vector<StringPair> customHeaders;
        bool verboseLogging = false;
        bool suppressLogging = false;
        orv::string userAgent;
        orv::string overrideProxyAddress;         ///< "": as the system has it
        std::uint32_t timeoutSeconds = 0;         ///< for the whole transfer; 0: no limit
        std::uint32_t dynamicTimeoutSeconds = 0;  ///< without any progress; 0: no limit
        bool useHttp2 = false;
        std::uint32_t maxResponseSize = 0;  ///< in bytes; 0: no limit
        /// Base64 of a DER SubjectPublicKeyInfo each. The server must have one of these keys.
        orv::vector<orv::string> requiredCertPublicKeys;
    };

    /// An HTTP error status counts as success here: the server has answered.
    struct ResponseResult {
        int errorCode = -1;    ///< 0, or -1 for a failure
        int curlCode = 0;      ///< of the failed transfer
        int responseCode = 0;  ///< the HTTP status, or the EHTTPError of a failure
        orv::string contentType;
        orv::string messageBody;
        RedirectInfo redirectInfo;
    };

    /// The phone, which must outlive the client, says which ciphers and TLS versions to use.
    explicit HTTPClient(Phone* phone = nullptr);
    ~HTTPClient();

    void HTTPSendMessage(const char* url, const RequestConfig& config, ResponseResult& result);
    /// `requiredCertPublicKeys` and all else about the server hold for the whole session.
    void StartHTTPSession(const char* url, const RequestConfig& config, ResponseResult& result);
    /// Goes to the session's server whatever host `url` names. Of `config` only the verb, headers,
    /// content, proxy, `ignoreCertVerification` and `verboseLogging` count.
    void DoSessionRequest(const char* url, const RequestConfig& config, ResponseResult& result);

    /// Ends the calls that run on other threads, within about a second. A session is over then.
    void Abort();

    // ---- The same with a parameter for each value. Null texts are empty ones; without a
    // `contentType` the header is not sent.

    void HTTPSendMessage(
        EHTTPVerb verb, const char* url, const char* contentType, const char* username,
        const char* password, const char* clientCertificate, const char* clientCertificatePassword,
        const char* messageBody, unsigned long messageLengthInBytes, unsigned long reserved,
        bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification,
        bool enableCookies, const char* cookieFile, orv::vector<StringPair> customHeaders,
        bool verboseLogging, bool suppressLogging, int& errorCode, int& responseCode,
        orv::string& responseContentType, orv::string& responseBody, RedirectInfo& redirectInfo,
        const char* userAgent, const orv::string& overrideProxyAddress,
        unsigned long timeoutSeconds, unsigned int maxResponseSize,
        orv::vector<orv::string> requiredCertPublicKeys, unsigned long dynamicTimeoutSeconds);

    void StartHTTPSession(EHTTPVerb verb, const char* url, const char* contentType,
                          const char* username, const char* password, const char* clientCertificate,
                          const char* clientCertificatePassword, const char* messageBody,
                          unsigned long messageLengthInBytes, unsigned long reserved,
                          bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification,
                          bool enableCookies, const char* cookieFile,
                          orv::vector<StringPair> customHeaders, int& errorCode, int& responseCode,
                          orv::string& responseContentType, orv::string& responseBody,
                          RedirectInfo& redirectInfo, const char* userAgent,
                          const orv::string& overrideProxyAddress,
                          unsigned long dynamicTimeoutSeconds);

    void DoSessionRequest(EHTTPVerb verb, const char* url, const char* contentType,
                          const char* username, const char* password, const char* clientCertificate,
                          const char* clientCertificatePassword, const char* messageBody,
                          unsigned long messageLengthInBytes, unsigned long reserved,
                          bool useEmbeddedCert1, bool useEmbeddedCert2, bool ignoreCertVerification,
                          bool enableCookies, const char* cookieFile, int& errorCode,
                          int& responseCode, orv::string& responseContentType,
                          orv::string& responseBody, RedirectInfo& redirectInfo,
                          const char* userAgent, const orv::string& overrideProxyAddress);

    // ----

    /// The EHTTPError for an outcome as the library's modules see it.
    static EHTTPError ConvertErrorCode(int resultClass);

    static orv::string toString(EHTTPError error);
    static orv::string toString(EHTTPVerb verb);
    static orv::string toString(acceptedCertFailures failure);

private:
    std::unique_ptr<HttpClientImpl> mImpl;
};

}  // namespace Orvane
