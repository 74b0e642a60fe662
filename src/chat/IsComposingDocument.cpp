#include "IsComposingDocument.h"

#include <cstdlib>

#include "CpmHelper.h"
#include "base/Data.h"
#include "base/Xml.h"

namespace Orvane::IsComposing {
namespace {

const char* stateText(int state) {
    switch (state) {
        case IsComposingState_Active:
            return "active";
        case IsComposingState_Idle:
            return "idle";
        default:
            return "";
    }
}

}  // namespace

orv::string IsComposingDocument::encode() const {
    const XmlDocument document = XmlDocument::withRoot("isComposing");
    XmlElement root = document.root();
    root.setAttribute("xmlns", "urn:ietf:params:xml:ns:im-iscomposing");
    root.setAttribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
    root.setAttribute("xsi:schemaLocation", "urn:ietf:params:xml:ns:im-composing iscomposing.xsd");
    root.add("state", stateText(state));
    root.add("lastactive", CPM::CpmHelper::formatDateTime(lastActive).c_str());
    root.add("contenttype", CPM::CpmHelper::mimeToString(contentType).c_str());
    if (refresh > 0) root.add("refresh", std::to_string(refresh));
    return document.toText();
}

std::unique_ptr<IsComposingDocument> parseIsComposingDocument(const orv::string& body) {
    const XmlDocument document = CPM::CpmHelper::parseNotice(body.view());
    const XmlElement root = document.root();
    if (!root) return nullptr;
    auto parsed = std::make_unique<IsComposingDocument>();
    if (resip::Data(root.child("state").text()).equalsNoCase("active")) {
        parsed->state = IsComposingState_Active;
    }
    const std::string lastActive = root.child("lastactive").text();
    if (!lastActive.empty()) parsed->lastActive = CPM::CpmHelper::parseDateTime(lastActive);
    parsed->refresh = resip::Data(root.child("refresh").text()).toInt();
    const std::string contentType = root.child("contenttype").text();
    try {
        if (!contentType.empty()) parsed->contentType = CPM::CpmHelper::mimeFromString(contentType);
    } catch (const resip::ParseException&) {  // the peer types all the same
    }
    return parsed;
}

}  // namespace Orvane::IsComposing
