// The bodies of NOTIFYs that hold more than one thing.

#include <gtest/gtest.h>

#include "events/RegInfoContents.h"
#include "events/ResourceList.h"
#include "sip/message/SipMessage.h"

namespace Orvane {
namespace {

// Builds the message as it comes over the wire. Content-Length is counted from the body, so a body
// cut short by a test is still a well-formed message around broken XML.
std::unique_ptr<resip::SipMessage> notifyWith(const std::string& type, const std::string& body) {
    return resip::SipMessage::fromWire(
        "NOTIFY sip:alice@example.com SIP/2.0\r\n"
        "Via: SIP/2.0/UDP 127.0.0.1;branch=z9hG4bK1\r\nFrom: <sip:a@b>;tag=1\r\n"
        "To: <sip:c@d>;tag=2\r\nCall-ID: 1\r\nCSeq: 1 NOTIFY\r\nContent-Type: " +
        type + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
}

/// Every instance as resource, state and what is told of it.
std::string readList(const std::string& list) {
    // The list comes first, then the bodies to which its instances point by their cid: c1 is
    // "fine", c2 is "tired". The last part has no Content-ID, so no instance can claim it, and its
    // text must not turn up in the result.
    const std::string body =
        "--x\r\nContent-Type: application/rlmi+xml\r\nContent-ID: <list>\r\n\r\n" + list +
        "\r\n--x\r\nContent-Type: text/plain\r\nContent-ID: <c1>\r\n\r\nfine"
        "\r\n--x\r\nContent-Type: text/plain\r\nContent-ID: <c2>\r\n\r\ntired"
        "\r\n--x\r\nContent-Type: text/plain\r\n\r\nnobody's\r\n--x--\r\n";
    const auto notify =
        notifyWith("multipart/related;type=\"application/rlmi+xml\";boundary=x", body);
    EXPECT_TRUE(SipEvent::isResourceList(*notify));
    SipEvent::IncomingResourceListEvent event;
    if (!SipEvent::readResourceList(*notify, event)) return "broken";
    std::string all = std::string(event.uri) + " " + std::to_string(event.version) +
                      (event.fullState ? " full" : " partial");
    for (const auto& resource : event.resources) {
        all += " | " + std::string(resource.uri);
        for (const auto& name : resource.names) all += " " + std::string(name);
        for (const auto& instance : resource.instances) {
            // An instance without a body leaves nothing after its colon, as in "1430:" for the
            // terminated one.
            all += " " + std::to_string(instance.subscriptionState) + ":" +
                   std::string(instance.content);
        }
    }
    return all;
}

TEST(EventBodiesTest, ListsTellEachContactsState) {
    // Some servers give every instance the same id.
    const std::string bob =
        "<resource uri='sip:bob@example.com;x=y'><name xml:lang='en'>Bob</name>"
        "<instance id='1' state='active' cid='c1'/></resource>";
    const std::string carol =
        "<resource uri='sip:carol@example.com'><instance id='1' state='active' cid='c2'/>"
        "<instance id='2' state='terminated' reason='rejected'/></resource>";
    const std::string start = "<list xmlns='urn:ietf:params:xml:ns:rlmi' version='7' ";
    // Bob's instance and Carol's first one both have the id 1, so a body has to be found by cid
    // and not by id: "fine" goes to Bob and "tired" to Carol. The state active is read as 1420 and
    // terminated as 1430.
    EXPECT_EQ(readList(start + "fullState='true' uri='sip:friends@example.com:5070'>" + bob +
                       carol + "</list>"),
              "sip:friends@example.com 7 full | sip:bob@example.com Bob 1420:fine | "
              "sip:carol@example.com 1420:tired 1430:");
    // Without a fullState attribute the list counts as partial, and a list without resources is
    // still valid.
    EXPECT_EQ(readList(start + "uri='sip:friends@example.com'/>"),
              "sip:friends@example.com 7 partial");
    // Half a list would say that the others are gone.
    EXPECT_EQ(readList(start + "fullState='true' uri='sip:friends@example.com'>" + bob + "<res"),
              "broken");
    // The XML is complete here, but the list does not say its own uri, and that alone makes it
    // unreadable.
    EXPECT_EQ(readList(start + "fullState='true'>" + bob + "</list>"), "broken");
}

TEST(EventBodiesTest, RegistrationsNameTheirContacts) {
    const std::string text =
        "<reginfo xmlns='urn:ietf:params:xml:ns:reginfo' version='7' state='partial'>"
        "<registration aor='sip:joe@example.com' id='a7' state='init'/>"
        "<registration aor='sip:bob@example.com' id='a8' state='active'>"
        "<contact id='76' state='active' event='refreshed' duration-registered='7322' q='0.8' "
        "callid='x@y' cseq='9'><uri>sip:bob@pc.example.com</uri>"
        "<display-name>Bob</display-name></contact></registration></reginfo>";
    const auto notify = notifyWith("application/reginfo+xml", text);
    const auto* const info =
        dynamic_cast<const SipRegEvent::RegInfoContents*>(notify->getContents());
    ASSERT_TRUE(info);
    EXPECT_EQ(info->getVersion(), 7u);
    EXPECT_EQ(info->getState(), info->State_Partial);
    // Joe's registration counts although it has no contacts, and the order of the document is
    // kept, so Bob is at index 1.
    ASSERT_EQ(info->getRegistrations().size(), 2u);
    const auto& bob = info->getRegistrations()[1];
    ASSERT_EQ(bob.contacts.size(), 1u);
    EXPECT_EQ(bob.contacts[0].uri.text(), "sip:bob@pc.example.com");
    EXPECT_EQ(bob.contacts[0].displayName, "Bob");
    EXPECT_EQ(bob.contacts[0].event, bob.contacts[0].Event_Refreshed);
    EXPECT_EQ(bob.contacts[0].durationRegistered, 7322);

    // The first 200 characters hold Joe's whole registration and end just before the bracket that
    // closes Bob's opening tag. The result must be empty all the same: nothing is kept of a
    // document that breaks off.
    const auto broken = notifyWith("application/reginfo+xml", text.substr(0, 200));
    EXPECT_TRUE(dynamic_cast<const SipRegEvent::RegInfoContents&>(*broken->getContents())
                    .getRegistrations()
                    .empty());
}

}  // namespace
}  // namespace Orvane
