/*
 * Pins down what the schema registry reports about the library's own records and enums, then feeds
 * it new ones through the C functions meant for applications. Both go through the one
 * `Registry::instance()`, whose `types()` and `enums()` are looked up by name. What a test
 * registers therefore stays for later ones, and the test with the exact totals has to run before
 * the one that adds entries. The tables of cases give a field's declaration and the schema type
 * and number of enum values it should end up with.
 */
#include "schema/Registry.h"

#include <orvane/OpenApi.h>

namespace Orvane::Schema {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Field fieldOf(const std::string& type, const std::string& name) {
    // A copy, so that looking up an unknown type adds an empty entry here and not in the registry.
    // A missing field is reported as a failure and yields an empty one, which lets the caller's
    // remaining checks go on.
    auto types = Registry::instance().types();
    for (const Field& field : types[type]) {
        if (field.name == name) return field;
    }
    ADD_FAILURE() << type << " has no " << name;
    return {};
}

TEST(Registry, DescribesTheRecordsOfTheLibrary) {
    auto enums = Registry::instance().enums();
    // Exact totals: adding or removing an enum or a record in the library means changing them
    // here.
    EXPECT_EQ(enums.size(), 48u);
    EXPECT_EQ(Registry::instance().types().size(), 47u);
    EXPECT_THAT(enums["EventType"],
                ElementsAre("EventType_RecordingStopped", "EventType_RecorderFilenames",
                            "EventType_RefreshRequested", "EventType_Cancelled", "EventType_None"));
    EXPECT_EQ(enums["SSLVersion"].front(), "TLS_DEFAULT");
    EXPECT_EQ(enums["CannedStatus"].back(), "CannedStatus_PendingAuth");

    // `values` is the number of enum names attached to the field, 0 where it offers none.
    struct Case {
        const char *type, *field, *declaredType, *schemaType, *defaultText;
        std::size_t values;
    };
    // An enum declared as "string" lists its names, as `ipVersion` does with 4; one declared as
    // "integer" lists none; an array lists those of its elements. Two fields called `triggerEvent`
    // both end in `EventType` yet have 6 and 19 values, so the last part of a type's name is not
    // enough to find its enum.
    for (const Case& c : std::initializer_list<Case>{
             {"SipAccountSettings", "username", "orv::string", "string", "{}", 0},
             {"SipAccountSettings", "useRegistrar", "bool", "boolean", "true", 0},
             {"SipAccountSettings", "cipherSuite", "CipherSuite", "string", "{}", 0},
             {"SipAccountSettings", "ipVersion", "Orvane::SipAccount::IpVersion", "string",
              "Orvane::SipAccount::IpVersion_V4", 4},
             {"SipAccountSettings", "userCertificatePEM", "orv::string", "string", "{\"none\"}", 0},
             {"SipTLSConnectionInfo", "sslVersion", "Orvane::SipAccount::SSLVersion", "integer",
              "Orvane::SipAccount::TLS_V1_0", 0},
             {"AccountSnapshot", "accountStatus",
              "Orvane::SipAccount::SipAccountStatusChangedEvent::Status", "integer",
              "SipAccountStatusChangedEvent::Status_Unregistered", 0},
             {"AccountSnapshot", "triggerEvent", "Orvane::SipAccount::EventType", "string",
              "EventType_None", 6},
             {"ConversationSnapshot", "triggerEvent", "Orvane::SipConversation::EventType",
              "string", "EventType_None", 19},
             {"MediaInfo", "mediaCrypto", "Orvane::SipConversation::MediaCryptoSuite", "string",
              "Orvane::SipConversation::MediaCryptoSuite_None", 9},
             {"MediaEncryptionOptions", "mediaCryptoSuites",
              "orv::vector<Orvane::PeerConnection::MediaCryptoSuite>", "array",
              "Orvane::PeerConnection::MediaCryptoSuite", 8},
             {"AudioCodec", "plname", "char[32]", "string", "\"\"", 0},
             {"Geolocation", "latitude", "double", "number", "0", 0},
             {"EventQueueRegistration", "lastEventId", "EventId", "integer", "0", 0},
             {"MWISubscriptionSnapshot", "messages",
              "orv::vector<Orvane::SipMessageWaitingIndication::MessageWaitingItemSnapshot>",
              "array", "", 0},
         }) {
        const Field field = fieldOf(c.type, c.field);
        EXPECT_EQ(field.declaredType, c.declaredType) << c.type << "." << c.field;
        EXPECT_EQ(field.schemaType, c.schemaType) << c.type << "." << c.field;
        EXPECT_EQ(field.defaultText, c.defaultText) << c.type << "." << c.field;
        EXPECT_EQ(field.enumValues.size(), c.values) << c.type << "." << c.field;
    }
}

TEST(Registry, TakesWhatApplicationsAdd) {
    // The null lies outside the count of 2 used first. Further down, a count of 3 reaches it.
    const char* colours[]{"Red", "Green", nullptr};
    orv_register_openapi_enum("Colour", colours, 2);
    EXPECT_THAT(Registry::instance().enums()["Colour"], ElementsAre("Red", "Green"));

    struct Case {
        const char *declaredType, *schemaType, *defaultText, *becomes;
        std::size_t values;
    };
    // "auto" turns into "string" for a known enum, also under a qualified name, and into "object"
    // for an unknown type such as `short`; a few handle and id types have results of their own.
    // Any other schema type is kept as it is, even "Auto". An array finds its values through the
    // default text, which names the element type: without it there are 0 instead of 2.
    for (const Case& c : std::initializer_list<Case>{
             {"My::Colour", "auto", "", "string", 2},
             {"Colour", "string", "", "string", 2},
             {"My::Colour", "integer", "", "integer", 0},
             {"My::Colour:", "auto", "", "object", 0},
             {"orv::vector<My::Colour>", "array", "My::Colour", "array", 2},
             {"orv::vector<My::Colour>", "array", "", "array", 0},
             {"Colour", "Auto", "", "Auto", 0},
             {"short", "auto", "", "object", 0},
             {"CipherSuiteHandle", "auto", "", "string", 0},
             {"EventQueueId", "auto", "", "string", 0},
             {"My::EventId", "auto", "", "integer", 0},
         }) {
        // Five texts make a field: name, declared type, schema type, default and flag. The sixth
        // is an incomplete rest and adds nothing.
        const char* texts[]{"it", c.declaredType, c.schemaType, c.defaultText, "1", "more"};
        orv_register_openapi_type("Thing", texts, 6);
        // Still one field after every round, as registering a name again replaces what it had.
        EXPECT_EQ(Registry::instance().types()["Thing"].size(), 1u);
        const Field field = fieldOf("Thing", "it");
        EXPECT_EQ(field.schemaType, c.becomes) << c.declaredType;
        EXPECT_EQ(field.enumValues.size(), c.values) << c.declaredType;
        EXPECT_TRUE(field.flag);
    }

    // What cannot be read changes nothing; nothing to read empties.
    orv_register_openapi_enum("Colour", colours, 3);
    orv_register_openapi_enum("Colour", nullptr, 1);
    orv_register_openapi_enum(nullptr, colours, 1);
    EXPECT_THAT(Registry::instance().enums()["Colour"], ElementsAre("Red", "Green"));
    orv_register_openapi_enum("Colour", colours, 0);
    EXPECT_THAT(Registry::instance().enums()["Colour"], IsEmpty());
    const char* broken[]{"it", nullptr, "auto", "", "0"};
    // Five texts with a null among them are a field that cannot be read, so the old one stays.
    // Four are too few for any field, which counts as nothing to read and empties the type.
    orv_register_openapi_type("Thing", broken, 5);
    EXPECT_EQ(Registry::instance().types()["Thing"].size(), 1u);
    orv_register_openapi_type("Thing", broken, 4);
    EXPECT_THAT(Registry::instance().types()["Thing"], IsEmpty());
}

}  // namespace
}  // namespace Orvane::Schema
