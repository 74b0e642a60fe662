/*
 * Turns a registration document into registrations with their contacts, and writes a short form of
 * it back. The static factory ties the MIME type to the class, and parse runs when a getter first
 * needs the content. It goes down one level per helper, from the document to registrationOf to
 * contactOf. Words for states and events become enum values by their place in two tables, which
 * therefore have to match the enums in the header.
 */
#include "RegInfoContents.h"

#include <algorithm>
#include <ostream>

#include "base/Log.h"
#include "base/LogSubsystem.h"
#include "base/ParseBuffer.h"
#include "base/Xml.h"
#include "sip/message/ContentsFactory.h"

namespace Orvane {
namespace SipRegEvent {
namespace {

using Contact = RegInfoContents::Contact;
using Registration = RegInfoContents::Registration;

const resip::ContentsFactory<RegInfoContents> theFactory(RegInfoContents::getStaticType());

// By number.
constexpr std::string_view kRegistrationStates[] = {"init", "active", "terminated"};
// The order is that of Contact::Event, as the one above is that of Registration::State. A word put
// in the middle of one side only would shift the meaning of those after it.
constexpr std::string_view kEvents[] = {"registered", "created",      "refreshed",
                                        "shortened",  "expired",      "deactivated",
                                        "probation",  "unregistered", "rejected"};

/// What is not among them is `other`.
template <typename Enum, std::size_t count>
Enum valueOf(const std::string_view (&texts)[count], const std::string& text, Enum other) {
    // The place in the table is the value: "expired" stands at index 4 and gives Event_Expired,
    // "active" at index 1 of the other table gives Registration::State_Active.
    const auto entry = std::find(std::begin(texts), std::end(texts), text);
    return entry == std::end(texts) ? other : static_cast<Enum>(entry - std::begin(texts));
}

int numberOf(const XmlElement& element, std::string_view name) {
    return resip::Data(element.attribute(name)).toInt();
}

Contact contactOf(const XmlElement& element) {
    Contact contact;
    // Made only from an element that is there; otherwise the address keeps its default.
    if (const auto uri = element.child("uri")) contact.uri = resip::Uri(uri.text());
    contact.displayName = element.child("display-name").text();
    // Not by table: a contact has no "init", and its State_Active is 0 where that of a
    // registration is 1. Any word but "active" means terminated.
    contact.state =
        element.attribute("state") == "active" ? Contact::State_Active : Contact::State_Terminated;
    contact.event = valueOf(kEvents, element.attribute("event"), Contact::Event_Registered);
    contact.durationRegistered = numberOf(element, "duration-registered");
    contact.expires = numberOf(element, "expires");
    contact.retryAfter = numberOf(element, "retry-after");
    contact.id = element.attribute("id");
    contact.q = element.attribute("q");
    contact.callId = element.attribute("callid");
    contact.cseq = numberOf(element, "cseq");
    return contact;
}

Registration registrationOf(const XmlElement& element) {
    Registration registration;
    registration.id = element.attribute("id");
    if (element.hasAttribute("aor")) registration.aor = resip::Uri(element.attribute("aor"));
    // An unknown word counts as terminated here, while an unknown event of a contact counts as
    // registered.
    registration.state =
        valueOf(kRegistrationStates, element.attribute("state"), Registration::State_Terminated);
    for (auto c = element.child("contact"); c; c = c.next("contact")) {
        registration.contacts.push_back(contactOf(c));
    }
    return registration;
}

}  // namespace

bool RegInfoContents::init() {
    return true;
}

const resip::Mime& RegInfoContents::getStaticType() {
    static const resip::Mime type("application", "reginfo+xml");
    return type;
}

void RegInfoContents::parse(resip::ParseBuffer& in) {
    const auto document = XmlDocument::parse(in.skipAll());
    const XmlElement info = document.root();
    if (info.name() != "reginfo") {
        // Returns without throwing, so the getters show the defaults: version 0, State_Full and no
        // registrations.
        LOG_AT(Err, LogSubsystem::SIP_DIALOGEVENT, "incomplete reginfo contents!");
        return;
    }
    mVersion = resip::Data(info.attribute("version")).toUInt32();
    mState = info.attribute("state") == "full" ? State_Full : State_Partial;
    for (auto r = info.child("registration"); r; r = r.next("registration")) {
        mRegistrations.push_back(registrationOf(r));
    }
}

void RegInfoContents::encodeParsed(std::ostream& out) const {
    out << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n"
           "<reginfo xmlns=\"urn:ietf:params:xml:ns:reginfo\"\r\n"
        << "   version=\"" << mVersion << "\"\r\n"
        << "   state=\"" << (mState == State_Full ? "full" : "partial") << "\">\r\n";
    for (const Registration& registration : mRegistrations) {
        // Indexing by state works because the values run from 0 to 2 in the order of the table.
        out << "<registration id=\"" << escapeXml(registration.id) << "\" aor=\""
            << escapeXml(registration.aor.text()) << "\"\r\n"
            << "   state=\"" << kRegistrationStates[registration.state] << "\">\r\n"
            << "</registration>\r\n";
    }
    out << "</reginfo>\r\n";
}

}  // namespace SipRegEvent
}  // namespace Orvane
