#include "OrvXepHTTPFileUpload.h"

#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppAccount {

OrvXepHTTPFileUpload OrvXepHTTPFileUpload::read(const Xmpp::Element& answer) {
    const Xmpp::Element& slot = answer.child("slot", Xmpp::XMLNS_HTTP_UPLOAD);
    const Xmpp::Element& put = slot.child("put");
    OrvXepHTTPFileUpload result;
    result.putUrl = put.attribute("url");
    result.getUrl = slot.child("get").attribute("url");
    for (const Xmpp::Element& header : put.children()) {
        if (!header.is("header")) continue;
        if (header.attribute("name") == "Authorization") result.authorization = header.text();
        if (header.attribute("name") == "Cookie") result.cookie = header.text();
    }
    return result;
}

Xmpp::Element OrvXepHTTPFileUpload::request(const std::string& fileName, std::uint64_t size) {
    // The name as it is: whoever fetches the file gets it under this one.
    return Xmpp::Element("request", Xmpp::XMLNS_HTTP_UPLOAD)
        .set("filename", fileName)
        .set("size", std::to_string(size));
}

}  // namespace Orvane::XmppAccount
