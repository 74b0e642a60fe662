/*
 * Sets the redirect options of a transfer, where the scheme of the first URL decides which schemes
 * a redirect may lead to.
 */
#include "CurlRedirects.h"

#include "base/Data.h"

namespace qesh {

void followRedirects(CURL* handle, const std::string& url) {
    // Case does not matter, so HTTPS: counts too; a URL without a scheme does not count as secure.
    const bool isSecure = resip::equalsNoCase(url.substr(0, 6), "https:");
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(handle, CURLOPT_MAXREDIRS, 3L);
    curl_easy_setopt(handle, CURLOPT_UNRESTRICTED_AUTH, 0L);
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, isSecure ? "https" : "http,https");
}

}  // namespace qesh
