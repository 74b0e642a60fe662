#pragma once

#include <string>

namespace curlpp {
class Easy;
}

namespace Orvane {

/// Gives requests that a module makes with curlpp the options that all of the library's have. For
/// HTTPS add a CurlPPSSL, which brings the trusted roots.
///
/// It lives as long as the transfer, on the same thread.
class CurlPPHelper {
public:
    CurlPPHelper() = default;
    /// Forgets the errors that OpenSSL has left on this thread: another connection would take them
    /// for its own.
    ~CurlPPHelper();
    CurlPPHelper(const CurlPPHelper&) = delete;
    CurlPPHelper& operator=(const CurlPPHelper&) = delete;

    /// `method` is POST, PUT, DELETE or HEAD; any other is a GET. The content itself is the
    /// caller's to set. Throws what curlpp throws.
    void setupRequest(curlpp::Easy& request, const std::string& url, const std::string& method,
                      long bodySize);

    /// Whether libcurl's remarks and the headers go to the log.
    void setVerboseLogging(curlpp::Easy& request, bool isOn);

    /// The limit for the whole transfer; 0 leaves it as it is.
    void setOptionIfSet(curlpp::Easy& request, long timeoutSeconds);
};

}  // namespace Orvane
