#pragma once

#include <curl/curl.h>

#include <string>

namespace qesh {

/// Has a transfer follow up to three redirects. Credentials stay with the first host, and what
/// began over TLS goes on over TLS.
void followRedirects(CURL* handle, const std::string& url);

}  // namespace qesh
