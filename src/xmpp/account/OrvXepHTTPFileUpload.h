#pragma once

#include <cstdint>
#include <string>

#include "xmpp/stream/Element.h"

namespace Orvane::XmppAccount {

/// A place on a server for a file (XEP-0363), as the answer to a `request` names it.
struct OrvXepHTTPFileUpload {
    std::string putUrl;
    std::string authorization;  ///< of the PUT: values of headers as the server wrote them
    std::string cookie;
    std::string getUrl;  ///< where others fetch it

    static OrvXepHTTPFileUpload read(const Xmpp::Element& answer);
    /// The payload of a "get" to the upload service.
    static Xmpp::Element request(const std::string& fileName, std::uint64_t size);
};

}  // namespace Orvane::XmppAccount
