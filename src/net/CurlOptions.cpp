#include "CurlOptions.h"

#include "base/Data.h"
#include "base/Socket.h"

namespace qesh {
namespace {

int onSocket(void*, curl_socket_t socket, curlsocktype) {
    resip::setSmallSegments(socket);
    return CURL_SOCKOPT_OK;
}

}  // namespace

void setCommonOptions(CURL* handle, const std::string& url) {
    const bool isSecure = resip::equalsNoCase(url.substr(0, 6), "https:");
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, isSecure ? "https" : "http,https");
    curl_easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(handle, CURLOPT_MAXREDIRS, 3L);
    curl_easy_setopt(handle, CURLOPT_UNRESTRICTED_AUTH, 0L);
    curl_easy_setopt(handle, CURLOPT_SOCKOPTFUNCTION, onSocket);
    // Offices have proxies that take no Basic login.
    curl_easy_setopt(handle, CURLOPT_PROXYAUTH, static_cast<long>(CURLAUTH_ANY));
    curl_easy_setopt(handle, CURLOPT_ACCEPT_ENCODING, "");  // all that it knows
    curl_easy_setopt(handle, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(handle, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    // Else the end of a transfer waits for name servers that do not answer.
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);
}

}  // namespace qesh
