/*
 * Moves header fields out of a URI into a request, and strips a URI of what a request line may not
 * hold. Fields that mayBeEmbedded turns down are dropped without an error.
 */
#include "EmbeddedHeaders.h"

namespace resip {
namespace {

bool mayBeEmbedded(HeaderType type) {
    switch (type) {
        case HeaderType::Authorizations:
        case HeaderType::CallID:
        case HeaderType::Contacts:
        case HeaderType::ContentLength:
        case HeaderType::ContentType:
        case HeaderType::CSeq:
        case HeaderType::From:
        case HeaderType::MaxForwards:
        case HeaderType::ProxyAuthorizations:
        case HeaderType::RecordRoutes:
        case HeaderType::Routes:
        case HeaderType::To:
        case HeaderType::Vias:
            return false;
        // A header type added later may be embedded unless it is listed above.
        default:
            return true;
    }
}

}  // namespace

void addEmbeddedHeaders(SipMessage& request, const Uri& uri) {
    for (const Parameter& field : uri.embeddedHeaders()) {
        // This name stands for the message body and not for a header.
        if (field.name.equalsNoCase("body")) continue;
        const HeaderType type = getHeaderType(field.name);
        if (type == HeaderType::Unknown) {
            request.setHeader(ExtensionHeader(field.name), field.value);
        } else if (mayBeEmbedded(type)) {
            request.setRawHeader(type, field.value);
        }
    }
}

Uri asRequestUri(Uri uri) {
    uri.clearEmbeddedHeaders();
    uri.removeParam("method");
    return uri;
}

}  // namespace resip
