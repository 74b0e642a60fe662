#pragma once

#include <curl/curl.h>

#include <string>

namespace qesh {

/// Gives a transfer what all of the library's have in common.
///
/// It speaks nothing but HTTP, since URLs that servers hand out must not reach files. It follows up
/// to three redirects: credentials stay with the first host, and what began over TLS goes on over
/// TLS. Roots to trust are for the caller to set.
void setCommonOptions(CURL* handle, const std::string& url);

}  // namespace qesh
