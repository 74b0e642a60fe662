/*
 * Reads the XML body part that describes a list of subscribed resources into plain members. The
 * static factory ties the MIME type to the class, and the text is read when a getter first needs
 * it, by way of parse. That checks the root element and hands its children to small helpers, which
 * build names, resources and their instances. readResourceList takes the result and joins it with
 * the states from the other parts of the body.
 */
#include "RLMIContents.h"

#include <ostream>

#include "base/ParseBuffer.h"
#include "base/Xml.h"
#include "sip/message/ContentsFactory.h"

namespace Orvane {
namespace SipEvent {
namespace {

const resip::ContentsFactory<RLMIContents> theFactory(RLMIContents::getStaticType());

// These numbers are kept in Instance::state. 5 is also the default there, so an instance left
// untouched counts as terminated.
enum InstanceState { kPending = 2, kActive = 3, kTerminated = 5 };

int instanceState(const std::string& text) {
    // Any other word ends up as terminated: "waiting" gives 5, just as "terminated" does.
    return text == "active" ? kActive : text == "pending" ? kPending : kTerminated;
}

resip::Uri uriOf(const XmlElement& element) {
    return resip::Uri(element.attribute("uri"));
}

RLMIContents::Names namesOf(const XmlElement& element) {
    RLMIContents::Names names;
    for (auto name = element.child("name"); name; name = name.next("name")) {
        names.push_back({name.attribute("lang"), name.text()});
    }
    return names;
}

RLMIContents::Resource resourceOf(const XmlElement& element) {
    RLMIContents::Resource resource;
    if (element.hasAttribute("uri")) resource.uri = uriOf(element);
    resource.names = namesOf(element);
    for (auto i = element.child("instance"); i; i = i.next("instance")) {
        resource.instances.push_back({i.attribute("id"), instanceState(i.attribute("state")),
                                      i.attribute("reason"), i.attribute("cid")});
    }
    return resource;
}

}  // namespace

bool RLMIContents::init() {
    return true;
}

const resip::Mime& RLMIContents::getStaticType() {
    // Local to the function, so that it is ready for theFactory during static initialization,
    // whatever the order.
    static const resip::Mime type("application", "rlmi+xml");
    return type;
}

SipSubscriptionState RLMIContents::toSipSubscriptionState(int instanceState) {
    switch (instanceState) {
        case kPending:
            return SipSubscriptionState_Pending;
        case kActive:
            return SipSubscriptionState_Active;
        case kTerminated:
            return SipSubscriptionState_Terminated;
        default:
            return SipSubscriptionState_NotStarted;
    }
}

void RLMIContents::parse(resip::ParseBuffer& in) {
    const auto document = XmlDocument::parse(in.skipAll());
    const XmlElement list = document.root();
    // Comes before the members are filled: a body with another root throws and leaves them at
    // their defaults.
    if (list.name() != "list") throw resip::ParseException("no list of resources");
    mVersion = resip::Data(list.attribute("version")).toInt();
    // Any text but "true" makes it a partial list.
    mPartialState = list.attribute("fullState") != "true";
    mUri = uriOf(list);
    mNames = namesOf(list);
    for (auto resource = list.child("resource"); resource; resource = resource.next("resource")) {
        mResources.push_back(resourceOf(resource));
    }
}

void RLMIContents::encodeParsed(std::ostream& out) const {
    // Writes the head of the list alone, without names and resources.
    out << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n"
           "<list xmlns=\"urn:ietf:params:xml:ns:rlmi\"\r\n"
        << "   version=\"" << static_cast<unsigned int>(mVersion) << "\"\r\n"
        << "   fullState=\"" << (mPartialState ? "false" : "true") << "\"\r\n"
        << "   uri=\"" << escapeXml(mUri.text()) << "\">\r\n"
        << "</list>\r\n";
}

}  // namespace SipEvent
}  // namespace Orvane
