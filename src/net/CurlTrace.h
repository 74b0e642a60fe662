#pragma once

#include <curl/curl.h>

#include <string>
#include <string_view>

namespace qesh {

/// What libcurl tells of a transfer, fit for the log.
namespace CurlTrace {

/// Puts "***" in place of credentials and cookies, and of users and tokens in URLs. HTTP/2 has its
/// headers among libcurl's remarks, so every line is looked at. libcurl hands over whole lines.
std::string withoutSecrets(std::string_view lines);

/// A URL without user and password, and without tokens in its query.
std::string withoutUser(std::string_view url);

/// Whether it is a remark or a header; the rest is content and TLS records.
inline bool isForLog(curl_infotype type) {
    return type <= CURLINFO_HEADER_OUT;
}

}  // namespace CurlTrace
}  // namespace qesh
