/*
 * Checks how account records turn into XML and back, and how JSON settings are decoded, without a
 * server or a login. Canned states and commands are written, read again and compared, so a change
 * to one side alone shows up. An upload slot and a provisioning answer are only read, from fixed
 * text. The tests share no state, and only the provisioning one creates a phone, through which it
 * reaches the decoder.
 */
#include <gmock/gmock.h>
#include <orvane/Phone.h>
#include <orvane/XmppAccountManager.h>

#include "xmpp/account/CannedPresence.h"
#include "xmpp/account/DataForm.h"
#include "xmpp/account/OrvXepHTTPFileUpload.h"
#include "xmpp/account/OrvXepIMCommand.h"
#include "xmpp/account/OrvXepUserActivity.h"
#include "xmpp/stream/XmlReader.h"

namespace Orvane {
namespace {

using namespace XmppRoster;

TEST(CannedPresence, WhatIsPublishedReadsAsWhatWasChosen) {
    // Counts through the enumerators, so it relies on their values having no gaps from Available
    // to ExtendedAway. A status numbered outside that range is not tried.
    for (int status = XmppCannedStatus_Available; status <= XmppCannedStatus_ExtendedAway;
         ++status) {
        const auto published = cannedStatusToPresence(static_cast<XmppCannedStatus>(status));
        // By way of a presence, as a contact gets it.
        Xmpp::Element presence("presence");
        // A status may yield no activity. The presence then stays without one, and `read` must
        // still return values from which, together with the type, the same status follows.
        if (auto activity =
                OrvXepUserActivity{published.general, published.specific, "so"}.write()) {
            presence.add(*activity);
        }
        const OrvXepUserActivity read = OrvXepUserActivity::read(presence);
        ResourceItem item;
        item.presenceType = published.type;
        item.userActivityGeneralType = read.general;
        item.userActivitySpecificType = read.specific;
        XmppCannedPresence canned;
        resourceToCannedPresence(item, canned);
        EXPECT_EQ(canned.status, status);
    }
}

TEST(CannedPresence, OneDeviceSpeaksForAContact) {
    const auto device = [](const char* name, int priority, PresenceType type, bool isRich = false) {
        ResourceItem item;
        item.resource = name;
        item.priority = priority;
        item.presenceType = type;
        item.isCiscoRichPresence = isRich;
        return item;
    };
    struct Case {
        orv::vector<ResourceItem> devices;
        const char* chosen;
        XmppCannedStatus status;
    };
    const auto low = device("low", 1, PresenceType_DoNotDisturb);
    const auto high = device("high", 5, PresenceType_Available);
    const auto busy = device("busy", 5, PresenceType_DoNotDisturb);
    // Priority alone does not decide. Between ordinary devices 5 beats 1, even if the lower one is
    // busy, and at 5 against 5 DoNotDisturb beats Available. The rich device has 127 and still
    // loses to `busy` with 5, though it wins over `high`.
    const auto rich = device("rich", 127, PresenceType_DoNotDisturb, true);
    for (const Case& c : std::initializer_list<Case>{
             {{}, "", XmppCannedStatus_Unavailable},
             {{low, high}, "high", XmppCannedStatus_Available},
             {{high, busy}, "busy", XmppCannedStatus_DoNotDisturb},
             {{rich}, "rich", XmppCannedStatus_DoNotDisturb},
             {{high, rich}, "rich", XmppCannedStatus_DoNotDisturb},  // it says more
             {{busy, rich}, "busy", XmppCannedStatus_DoNotDisturb},
         }) {
        RosterItem contact;
        contact.resources = c.devices;
        const XmppCannedPresence canned(contact);
        EXPECT_EQ(canned.resource.view(), c.chosen);
        EXPECT_EQ(canned.status, c.status) << c.chosen;
    }
}

TEST(DataForm, ThereAndBack) {
    const auto form = Xmpp::XmlReader::parse(
        "<x xmlns='jabber:x:data' type='form'><title>T</title><instructions>1</instructions>"
        "<instructions>2</instructions><field var='a' type='list-single' label='A'><required/>"
        "<value>one</value><option><value>two</value></option></field><field var='b'>"
        "<value>b</value></field><field var='c' type='odd'/></x>");
    const XmppAccount::XmppDataForm read = XmppAccount::readDataForm(form->front());
    EXPECT_EQ(read.type, 0);
    EXPECT_EQ(read.instructions.size(), 2u);
    ASSERT_EQ(read.fields.size(), 3u);
    EXPECT_TRUE(read.fields[0].required);
    // The option "two" is a choice on offer, not a value, so only "one" counts.
    EXPECT_EQ(read.fields[0].values.size(), 1u);
    // A type that the reader does not know becomes -1. On submission the field then goes out
    // without a type attribute, as `c` does below.
    EXPECT_EQ(read.fields[2].type, -1);
    // An answer keeps only type, name and values: title, instructions, label, the required mark
    // and options are dropped. The comparison is of text, so the order of attributes counts too.
    EXPECT_EQ(XmppAccount::submitDataForm(read).toXml(),
              "<x xmlns='jabber:x:data' type='submit'><field type='list-single' var='a'>"
              "<value>one</value></field><field var='b'><value>b</value></field>"
              "<field var='c'/></x>");
}

TEST(StanzaExtensions, ReadWhatTheyWrite) {
    // The length is given because the leading zero byte would otherwise end the string. None of
    // these four bytes may stand in XML text as it is, so the payload has to be encoded on the
    // way.
    const std::string bytes("\0<&\xFF", 4);
    Xmpp::Element message("message");
    message.add(XmppAccount::OrvXepIMCommand{7, bytes}.write());
    const auto command = XmppAccount::OrvXepIMCommand::read(message);
    ASSERT_TRUE(command);
    EXPECT_EQ(command->type, 7);
    EXPECT_EQ(command->payload, bytes);
    EXPECT_FALSE(XmppAccount::OrvXepIMCommand::read(Xmpp::Element("message")));

    // The headers come with Cookie first, so the two fields are right only if they are matched by
    // name and not by position.
    const auto slot = XmppAccount::OrvXepHTTPFileUpload::read(
        Xmpp::XmlReader::parse("<iq type='result'><slot xmlns='urn:xmpp:http:upload:0'>"
                               "<put url='https://put'><header name='Cookie'>c</header>"
                               "<header name='Authorization'>a</header></put>"
                               "<get url='https://get'/></slot></iq>")
            ->front());
    EXPECT_EQ(slot.putUrl + slot.getUrl, "https://puthttps://get");
    EXPECT_EQ(slot.authorization + slot.cookie, "ac");
}

TEST(XmppProvisioning, TakesWhatFits) {
    Phone* const phone = Phone::create();
    auto* const accounts = XmppAccount::XmppAccountManager::getInterface(phone);
    orv::vector<XmppAccount::XmppAccountSettings> settings;
    // One unfit value does not spoil the rest: port -1 ends as 0, and the number 1 is not taken
    // for true. The entry without account settings is skipped, while the one with empty settings
    // counts, which makes two.
    EXPECT_EQ(accounts->decodeProvisioningResponse(
                  R"({"xmppAccount": [{"xmppAccountSettings": {"username": "alice", "port": -1,
                  "nameServers": ["192.0.2.1", 5], "ignoreCertVerification": 1, "sslVersion": 5}},
                  {"other": {}}, {"xmppAccountSettings": {}}]})",
                  settings),
              0);
    ASSERT_EQ(settings.size(), 2u);
    EXPECT_EQ(settings[0].username.view(), "alice");
    EXPECT_EQ(settings[0].port, 0u);
    EXPECT_EQ(settings[0].nameServers.size(), 2u);
    EXPECT_FALSE(settings[0].ignoreCertVerification);
    EXPECT_EQ(settings[0].sslVersion, SipAccount::TLS_V1_2);
    // Valid JSON without a list of accounts is a failure, not an empty success.
    EXPECT_EQ(accounts->decodeProvisioningResponse("{}", settings), kFailed);
    Phone::release(phone);
}

}  // namespace
}  // namespace Orvane
