#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "HttpTls.h"

namespace qesh {

/// What stays the same for all requests to one HTTP server. Sessions on it do the work.
struct CurlHttp {
    class Session;
    struct Result;

    std::string baseUrl;
    std::string username;  ///< "": the one in the URL, if there is one
    std::string password;
    std::string overrideUsername;  ///< unless "", these two count instead
    std::string overridePassword;
    HttpTls tls;
    std::string cipherList;                           ///< for OpenSSL; "" is libcurl's choice
    unsigned sslOptionMask = 0;                       ///< OpenSSL's options for each context
    std::vector<std::string> requiredCertPublicKeys;  ///< base64 of DER; empty: any key
    bool useEmbeddedCert = false;                     ///< there is none: every HTTPS request fails
    bool enableCookies = false;
    std::string cookieFile;             ///< read and written back; "" keeps cookies in memory
    std::uint32_t maxResponseSize = 0;  ///< in bytes; 0: no limit

    /// Puts the folder of the running program in place of %PROGRAM_FOLDER%.
    static std::string expandCertificateFolder(std::string folder);
};

/// The outcome of a request. An HTTP error status is a success: the server has answered.
struct CurlHttp::Result {
    enum Class : int {
        Success = 0,
        OtherFailure = 1,
        NotResolved = 2,
        Refused = 3,  ///< a certificate, a cipher or the login
        NotConnected = 5,
        TimedOut = 6,
        NotStarted = 7,
        TooManyRedirects = 9,
        NoEmbeddedCert = 10,
        Cancelled = 11,
        TooLarge = 12
    };
    Class resultClass = OtherFailure;
    int curlCode = 0;  ///< of a transfer that failed

    int statusCode = -1;
    std::string body;
    std::optional<std::string> contentType;
    std::optional<std::string> etag;           ///< with its quotes
    std::optional<std::int64_t> lastModified;  ///< seconds since 1970 UTC; 0 if unreadable
    std::vector<std::string> headerLines;      ///< of the last answer, its status line first

    int redirectCount = 0;
    int redirectCode = 0;      ///< 301 if one of the redirects was for good
    std::string effectiveUrl;  ///< after redirects
};

/// Performs requests one by one, each on the thread that asks for it, and keeps connections and
/// cookies between them. Another thread may cancel it.
class CurlHttp::Session {
public:
    using Headers = std::vector<std::pair<std::string, std::string>>;

    /// Throws std::runtime_error when libcurl refuses the ciphers.
    explicit Session(CurlHttp server);
    ~Session();
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    /// `path` replaces the one of the base URL; "" keeps what the session asked for last, at first
    /// the base URL. The methods are GET, HEAD, POST, PUT, DELETE and MKCOL; any other is sent as a
    /// GET.
    Result request(std::string_view method, const std::string& path, const Headers& headers,
                   std::string_view body = {});

    Result get(const std::string& path, const Headers& headers);
    Result getIfModifiedSince(const std::string& path, std::int64_t time, Headers headers);
    Result getIfNoneMatch(const std::string& path, const std::string& etag, Headers headers);
    Result head(const std::string& path, const Headers& headers);
    Result put(const std::string& path, std::string_view body, const Headers& headers);
    Result putIfModifiedSince(const std::string& path, std::string_view body, std::int64_t time,
                              Headers headers);
    Result putIfMatch(const std::string& path, std::string_view body, const std::string& etag,
                      Headers headers);
    Result del(const std::string& path, const Headers& headers);

    /// The time of the next request begins now: what it needs is still being looked for.
    void begin() { mBegin = Clock::now(); }
    /// Whether such a request is cancelled, or over before it goes out.
    bool isOverdue() const;

    /// Ends the request that runs, within about a second, and all later ones at once.
    void cancel() noexcept { mCancelled = true; }
    bool isCancelled() const noexcept { return mCancelled; }

    /// A set of resip::ChainCheck::Failure for the requests to come; 0 at first.
    void setAcceptedFailures(unsigned failures) { mServer.tls.acceptedFailures = failures; }
    /// How long a transfer may stand still; 0: for ever. 10 seconds at first.
    void setDynamicTimeout(std::chrono::seconds limit) { mStallLimit = limit; }
    /// For a whole transfer; 0: no limit.
    void setTimeout(std::chrono::seconds limit) { mTimeout = limit; }
    void setHttpVersion(long version);  ///< CURL_HTTP_VERSION_...
    /// `exceptions` are hosts to reach directly, with "," between them.
    void setProxy(const std::string& proxy, const std::string& exceptions);
    /// Whether libcurl's remarks go to the log, at its most detailed level; they do at first. Once
    /// off, failures are not logged either, even if it is switched on again.
    void setTrace(bool isOn);

private:
    using Clock = std::chrono::steady_clock;
    struct Callbacks;
    struct Delete {
        void operator()(CURL* handle) const noexcept { curl_easy_cleanup(handle); }
    };

    template <typename Value>
    CURLcode set(CURLoption option, Value value) {
        if constexpr (std::is_integral_v<Value>) {
            return curl_easy_setopt(mHandle.get(), option, static_cast<long>(value));
        } else {
            return curl_easy_setopt(mHandle.get(), option, value);
        }
    }
    void setUpHandle();
    void setUpCookies();
    void setUpLogin();
    void setUpTls();
    void chooseUrl(std::string path);
    void chooseMethod(std::string_view method);
    void chooseCertificateChecks();
    void chooseTimeout();
    CURLcode perform(const Headers& headers);
    void takeHeader(std::string_view line);
    void finish(CURLcode code);
    bool isStalled(curl_off_t downloaded, curl_off_t uploaded);

    CurlHttp mServer;
    const std::unique_ptr<CURL, Delete> mHandle;
    std::atomic<bool> mCancelled = false;
    std::chrono::seconds mTimeout{0};
    std::chrono::seconds mStallLimit{10};
    std::optional<Clock::time_point> mBegin;  ///< of the next request
    bool mTraces = true;
    bool mIsQuiet = false;

    // Of the current request.
    Result mResult;
    std::string_view mUpload;
    std::size_t mUploaded = 0;
    int mRedirects = 0;
    bool mMovedForGood = false;
    bool mHasAllHeaders = false;  ///< of the latest answer
    std::pair<curl_off_t, curl_off_t> mProgress;
    Clock::time_point mLastProgress;
    char mErrorText[CURL_ERROR_SIZE] = {};
};

}  // namespace qesh
