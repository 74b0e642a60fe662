#pragma once

#include <curl/curl.h>

#include <string>

namespace qesh {

/// Has a transfer follow up to three redirects. Credentials stay with the first host, and what
/// began over TLS goes on over TLS. Nothing but HTTP is spoken: URLs that servers hand out must not
/// reach files.
void followRedirects(CURL* handle, const std::string& url);

}  // namespace qesh
