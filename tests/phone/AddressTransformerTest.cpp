/*
 * Feeds a table of addresses and default domains through DefaultAddressTransformer::transform and
 * compares both the returned code and the text left in the result. A row with a result expects
 * code 0 and that text; a row with null expects the code 0x80000001 and the address as it was
 * given. The rows share no state, since the transformer, the context and the result are made anew
 * for every one, so rows can be added or reordered freely.
 */
#include <orvane/DefaultAddressTransformer.h>

namespace Orvane {

TEST(DefaultAddressTransformer, CompletesAndReducesAddresses) {
    struct Case {
        const char* address;
        const char* domain;
        const char* result;  ///< null: refused, the address stays
    };
    for (const auto& c : std::initializer_list<Case>{
             {"100", "example.org", "sip:100@example.org"},
             {"100", "example.org:5070", "sip:100@example.org:5070"},
             {"100", "sip:example.org:5070", "sip:100@example.org:5070"},
             {"100", "sip:admin@example.org;transport=tcp", "sip:100@example.org"},
             {"sip:bob", "example.org", "sip:bob@example.org"},
             {"bob@host.net", "example.org", "sip:bob@host.net"},
             {"bob@host.net:5070", "example.org", "sip:bob@host.net:5070"},
             {"sip:bob:secret@host.net:5060;lr?Subject=x", "example.org", "sip:bob@host.net"},
             {"sip:+12025550100;cpc=ordinary@host.net", "example.org", "sip:+12025550100@host.net"},
             {"tel:+12025550100", "example.org", "sip:+12025550100@example.org;user=phone"},
             {"tel:100", "sip:example.org:5070", "sip:100@example.org:5070;user=phone"},
             // A secure address stays secure, and its port 5060 is not the default.
             {"sips:bob@host.net;transport=tcp", "example.org", "sips:bob@host.net"},
             {"sips:bob@host.net:5060", "example.org", "sips:bob@host.net:5060"},
             {"100", "sips:example.org", "sips:100@example.org"},
             {"bob@[2001:db8::1]:5070", "example.org", "sip:bob@[2001:db8::1]:5070"},
             {"bob", "[2001:db8::1]", "sip:bob@[2001:db8::1]"},
             // Devices have an address and no name.
             {"sip:192.0.2.7", "example.org", "sip:192.0.2.7"},
             {"sip:192.0.2.7:5070;transport=tcp", "example.org", "sip:192.0.2.7:5070"},
             {"sips:[2001:db8::1]", "example.org", "sips:[2001:db8::1]"},
             {"tel:20.25.55.01", "example.org", "sip:20255501@example.org;user=phone"},
             // What a keypad and a keyboard can produce goes out as a legal URI.
             {"*72#", "example.org", "sip:*72%23@example.org"},
             {"a%40b", "example.org", "sip:a%40b@example.org"},
             // Numbers as people write them, and as they are copied from elsewhere.
             {" bob\n", "example.org", "sip:bob@example.org"},
             {"+49 (0)170 / 123-45 67", "example.org", "sip:+491701234567@example.org"},
             {"\u202a+49\u00a0(0)170\u20111234567\u202c", "example.org",
              "sip:+491701234567@example.org"},
             {"TEL:+1-202-555-0100", "example.org", "sip:+12025550100@example.org;user=phone"},
             {"116 117", "example.org", "sip:116117@example.org"},
             {"100-1", "example.org", "sip:100-1@example.org"},
             {"100", "", nullptr},
             {"", "example.org", nullptr},
             {"@host.net", "example.org", nullptr},
             {"100", "exa mple", nullptr},
             {"tel:100", "tel:200", nullptr},
             {"\"Bob\" <sip:bob@host.net>", "example.org", nullptr},
             {"bob\r\nTo: x", "example.org", nullptr},
         }) {
        AddressTransformContext context;
        context.domain = c.domain;
        // A text that no row expects, so a transform that leaves the result alone fails its row,
        // even a refused one.
        orv::string result = "old";
        const int code = DefaultAddressTransformer().transform(c.address, context, result);
        // The literal 0x80000001 is unsigned; the cast turns it into the negative int that
        // transform returns and keeps both sides of the comparison signed.
        EXPECT_EQ(code, c.result ? 0 : static_cast<int>(0x80000001)) << c.address;
        // For "100" with an empty domain this expects "100": a refusal still writes the address.
        EXPECT_EQ(result, c.result ? c.result : c.address) << c.domain;
    }
}

}  // namespace Orvane
