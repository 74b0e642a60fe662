#pragma once

#include <string>

namespace qesh {

/// A web address, taken apart without judging it: whatever is given, `path` is what to ask the
/// server for. Brackets around IPv6 addresses are not known here, so their host comes out wrong.
class CurlURI {
public:
    explicit CurlURI(const std::string& url);

    /// What stands before the path of a URL, with "/" for each "\".
    static std::string withoutPath(std::string url);

    std::string rawUrl;
    std::string host;
    std::string path;      ///< with query and fragment, without the first "/"
    std::string scheme;    ///< as written; "http" without one
    std::string userInfo;  ///< with the scheme, if there is one: the scheme then reads "http"
    std::string port;      ///< that of the scheme unless given; "" for a scheme without one
    bool valid = false;    ///< there are a host and a port
};

}  // namespace qesh
