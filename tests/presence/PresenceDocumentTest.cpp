/*
 * Checks the reading and writing of presence XML by sending text through XmlParser into a record
 * and through XmlEncoder back into text. rewrite() does this round trip for whole documents,
 * persons, tuples and single values, and puts "skipped " in front when the parser reports that it
 * left something out. The comparisons are exact, so they also fix the order of elements, the
 * prefixes and the line breaks that the encoder chooses.
 */
#include <gtest/gtest.h>
#include <orvane/SipPresenceXml.h>

#include <clocale>
#include <sstream>

namespace Orvane::SipPresence {
namespace {

template <typename Record>
std::string write(const Record& record) {
    std::ostringstream out;
    XmlEncoder(out).encode(record);
    return out.str();
}

/// What is read from a document is written again, after "skipped " when something was left out.
template <typename Record = Presence>
std::string rewrite(const std::string& text) {
    const XmlRoot document(text);
    // Starts from default values, so what the parser leaves out shows up as a default in the text
    // that is written.
    Record record{};
    // The root belongs to `document`, which has to live until parsing is done.
    const bool isClean = XmlParser().parse(document.root(), record);
    return (isClean ? "" : "skipped ") + write(record);
}

/// Everything that a document can hold, each with a value of its own.
constexpr const char* kWhole = R"(<?xml version="1.0" encoding="UTF-8"?>
<presence xmlns="urn:ietf:params:xml:ns:pidf"
 xmlns:dm="urn:ietf:params:xml:ns:pidf:data-model"
 xmlns:rpid="urn:ietf:params:xml:ns:pidf:rpid"
 entity="sip:&quot;bob&quot;@example.com">
<note xml:lang="en">a &lt; b &amp;lt; c</note>
<tuple id="t1">
<note>n1</note>
<status>
<basic>open</basic>
</status>
<dm:deviceID>urn:device:1</dm:deviceID>
<rpid:relationship>
<note>n2</note>
<rpid:other xml:lang="de">Nachbar</rpid:other>
</rpid:relationship>
<rpid:service-class>
<rpid:in-person/>
</rpid:service-class>
<contact priority="0.8">sip:bob@phone.example.com</contact>
<dm:timestamp>2026-01-31T12:00:00Z</dm:timestamp>
<rpid:user-input id="u1" idle-threshold="600" last-input="2026-01-31T11:00:00Z">idle</rpid:user-input>
</tuple>
<dm:device id="d1">
<note>n3</note>
<rpid:user-input>active</rpid:user-input>
<dm:deviceID>urn:device:2</dm:deviceID>
<dm:timestamp>2026-01-31T12:01:00Z</dm:timestamp>
</dm:device>
<dm:person id="p1">
<dm:note>n4</dm:note>
<rpid:other>words</rpid:other>
<rpid:activities id="a1" from="2026-01-31T10:00:00Z" until="2026-01-31T14:00:00Z">
<note>n5</note>
<rpid:on-the-phone/>
<rpid:lunch/>
<rpid:other xml:lang="en">Gardening</rpid:other>
</rpid:activities>
<rpid:class>c1</rpid:class>
<rpid:mood>
<rpid:note>n6</rpid:note>
<rpid:in_awe/>
<rpid:other>fine</rpid:other>
</rpid:mood>
<rpid:place-is>
<rpid:audio>
<rpid:noisy/>
</rpid:audio>
<rpid:video>
<rpid:toobright/>
</rpid:video>
<rpid:text>
<rpid:ok/>
</rpid:text>
</rpid:place-is>
<rpid:place-type>
<rpid:other>train</rpid:other>
</rpid:place-type>
<rpid:privacy>
<rpid:note>n7</rpid:note>
<rpid:audio/>
<rpid:text/>
</rpid:privacy>
<rpid:sphere>
<rpid:work/>
</rpid:sphere>
<rpid:status-icon>http://example.com/bob.png</rpid:status-icon>
<rpid:time-offset description="America/New_York">-300</rpid:time-offset>
<dm:timestamp>2026-01-31T12:02:00Z</dm:timestamp>
<rpid:user-input>active</rpid:user-input>
</dm:person>
</presence>)";

TEST(PresenceDocumentTest, IsReadAndWrittenWhole) {
    // Where a comma stands in the place of the point.
    const std::string before = std::setlocale(LC_ALL, nullptr);
    // A priority of 0.8 would be written as "0,8" by code that follows the locale. The old name is
    // kept as a string because a later setlocale() may overwrite the text it pointed to. Where the
    // German locale is not installed, the call changes nothing and the test goes on in the old
    // one.
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    // The sample has to match the encoder's own layout to the byte. Its "&amp;lt;" also shows that
    // text is unescaped once and not twice.
    EXPECT_EQ(rewrite(kWhole), kWhole);
    std::setlocale(LC_ALL, before.c_str());
}

TEST(PresenceDocumentTest, LosesNothingButWhatItDoesNotKnow) {
    const std::string activity = "<rpid:activities>\n<rpid:away/>\n</rpid:activities>\n";
    // A comment does not count as skipped, but an unknown element, an extension or a name in
    // another case does. Of two lists of activities the first is kept. Those that older phones put
    // inside a status are moved to the person without loss. A wrong sound or time leaves the rest
    // of the person intact.
    const struct {
        const char* what;
        std::string inside;  ///< of a person
        std::string expected;
    } cases[] = {
        {"a comment", "<activities><!-- --><away/></activities>", activity},
        {"an unknown activity", "<activities><juggling/><away/></activities>",
         "skipped " + activity},
        {"another case", "<activities><Busy/><away/></activities>", "skipped " + activity},
        {"an extension", "<x:aura xmlns:x='y'/><activities><away/></activities>",
         "skipped " + activity},
        {"the second of a kind", "<activities><away/></activities><activities><busy/></activities>",
         "skipped " + activity},
        {"activities of older phones", "<status><activities><away/></activities></status>",
         activity},
        {"a sound that is none", "<place-is><audio><pink/></audio></place-is>",
         "skipped <rpid:place-is>\n</rpid:place-is>\n"},
        {"a user at neither", "<user-input>asleep</user-input>", "skipped "},
        {"an empty time", "<timestamp/>", "skipped "},
    };
    for (const auto& c : cases) {
        const std::string start = "<dm:person id=\"p\">\n", end = "</dm:person>";
        std::string expected = c.expected, prefix;
        // The word stands before the whole person in the result, not before its contents, so it is
        // cut off here and put in front of the start tag.
        if (expected.starts_with("skipped ")) {
            prefix = "skipped ";
            expected.erase(0, prefix.size());
        }
        EXPECT_EQ(rewrite<Person>("<person id='p'>" + c.inside + "</person>"),
                  prefix + start + expected + end)
            << c.what;
    }
    // A wrong basic value leaves an empty status behind, and an unknown relationship vanishes
    // altogether. The note is kept and moves to the front, where the encoder writes notes.
    EXPECT_EQ(rewrite<Tuple>("<tuple id='t'><status><basic>ajar</basic></status>"
                             "<relationship><boss/></relationship><note>n</note></tuple>"),
              "skipped <tuple id=\"t\">\n<note>n</note>\n<status>\n</status>\n</tuple>");
    // Text that is not well-formed gives a null root.
    EXPECT_EQ(XmlRoot("<presence").root(), nullptr);
    Tuple untouched;
    // A root element of another kind than the record is refused. The temporary document lives
    // until the end of the statement, long enough for its root to be read.
    EXPECT_FALSE(XmlParser().parse(XmlRoot("<person/>").root(), untouched));
}

TEST(PresenceDocumentTest, ReadsAndWritesSingleValues) {
    const std::string other = "<rpid:other xml:lang=\"en\">Gardening</rpid:other>";
    const std::string declared = "<rpid:other xmlns:rpid='r' xml:lang='en'>Gardening</rpid:other>";
    // The prefix is bound to a foreign namespace here, and the element is read all the same.
    EXPECT_EQ(rewrite<Activity>(declared), other);
    EXPECT_EQ(rewrite<Mood>("<happy/>"), "<rpid:happy/>");
    // The unknown value is not stored, so the default one is written.
    EXPECT_EQ(rewrite<RelationshipValue>("<boss/>"), "skipped <rpid:assistant/>");
    EXPECT_EQ(rewrite<AudioIsType>("<audio><quiet/></audio>"),
              "<rpid:audio>\n<rpid:quiet/>\n</rpid:audio>");
    EXPECT_EQ(rewrite<SphereType>("<work/>"), "<rpid:work/>");
    EXPECT_EQ(rewrite<orv::string>("<other>a &lt; b</other>"), "<rpid:other>a &lt; b</rpid:other>");
    // An empty text is reported as skipped, yet the element itself is still written.
    EXPECT_EQ(rewrite<orv::string>("<other/>"), "skipped <rpid:other></rpid:other>");
}

TEST(PresenceDocumentTest, WritesNoValueWithoutAName) {
    Activities activities;
    activities.values.push_back({ActivityType_Reserved9, {}});
    activities.values.push_back({ActivityType_Busy, {}});
    // The nameless value leaves only its line break, hence the blank line, and the one after it is
    // written as usual.
    EXPECT_EQ(write(activities), "<rpid:activities>\n\n<rpid:busy/>\n</rpid:activities>");
}

}  // namespace
}  // namespace Orvane::SipPresence
