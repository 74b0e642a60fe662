/*
 * Checks how the ready-made statuses are turned into presence documents and back, under the
 * standard and the alternate mapping. The first test applies each status to an empty record and
 * reads it again, before and after the user adds a note. The second starts from XML as other
 * programs write it, parses it and reads the status under both mappings.
 */
#include "presence/CannedStatuses.h"

#include <gtest/gtest.h>
#include <orvane/SipPresenceXml.h>

namespace Orvane::SipPresence {
namespace {

TEST(CannedStatusesTest, ComeBackAsTheyWent) {
    // Neither mapping can carry every status. Lunch comes back as Other in the standard one and
    // whole in the alternate one, while DND does the reverse.
    const struct {
        CannedStatus sent, standard, alternate;
    } cases[] = {
        {CannedStatus_Available, CannedStatus_Available, CannedStatus_Available},
        {CannedStatus_Busy, CannedStatus_Busy, CannedStatus_Busy},
        {CannedStatus_Away, CannedStatus_Away, CannedStatus_Away},
        {CannedStatus_OnThePhone, CannedStatus_OnThePhone, CannedStatus_OnThePhone},
        {CannedStatus_NotAvailable, CannedStatus_NotAvailable, CannedStatus_Other},
        {CannedStatus_DND, CannedStatus_DND, CannedStatus_Other},
        {CannedStatus_AppearOffline, CannedStatus_AppearOffline, CannedStatus_AppearOffline},
        {CannedStatus_Idle, CannedStatus_Idle, CannedStatus_Other},
        {CannedStatus_Other, CannedStatus_Other, CannedStatus_Other},
        {CannedStatus_Lunch, CannedStatus_Other, CannedStatus_Lunch},
        {CannedStatus_Vacation, CannedStatus_Other, CannedStatus_Vacation},
    };
    for (const auto& c : cases) {
        for (const int mapping : {CannedStatusMapping_Standard, CannedStatusMapping_Alternate}) {
            Presence presence;
            presence.tuples.push_back({});
            presence.persons.push_back({});
            applyCannedStatus(c.sent, presence, mapping);
            EXPECT_EQ(cannedStatusFromPresence(presence, mapping),
                      mapping ? c.alternate : c.standard)
                << c.sent << " by mapping " << mapping;
            // The user's own words change nothing of that in the standard mapping.
            applyNote(presence, "back soon");
            // One note is left even if the status had written its own: the user's words take its
            // place instead of standing beside it.
            ASSERT_EQ(presence.persons[0].notes.size(), 1u);
            EXPECT_FALSE(isCannedNote(presence.persons[0].notes[0]));
            if (!mapping) {
                EXPECT_EQ(cannedStatusFromPresence(presence, mapping), c.standard);
            }
        }
    }
}

TEST(CannedStatusesTest, AreReadFromWhatOthersWrite) {
    const std::string open = "<tuple><status><basic>open</basic></status></tuple>";
    const std::string closed = "<tuple><status><basic>closed</basic></status></tuple>";
    const auto person = [](const std::string& activities, const std::string& note = "") {
        return "<person><activities>" + activities + "</activities>" + note + "</person>";
    };
    // A single open tuple outweighs closed ones, wherever it stands. Away wins over busy when both
    // are given. Persons who differ, one empty and one busy, give Other. "Do not disturb" as a
    // note turns busy into DND, but "dnd" does not, while DND as an activity in words counts in
    // the standard mapping only.
    const struct {
        std::string document;
        CannedStatus standard, alternate;
    } cases[] = {
        {closed, CannedStatus_AppearOffline, CannedStatus_AppearOffline},
        {closed + open, CannedStatus_Available, CannedStatus_Available},
        {closed + closed + "<person/>", CannedStatus_AppearOffline, CannedStatus_AppearOffline},
        {open + "<person/><person/>", CannedStatus_Available, CannedStatus_Available},
        {open + "<person/>" + person("<busy/>"), CannedStatus_Other, CannedStatus_Other},
        {"", CannedStatus_Other, CannedStatus_Other},
        {person("<busy/><away/>"), CannedStatus_Away, CannedStatus_Away},
        {person("<other>DND</other><busy/>"), CannedStatus_DND, CannedStatus_Busy},
        {person("<busy/>", "<note>Do not disturb</note>"), CannedStatus_DND, CannedStatus_DND},
        {person("<busy/>", "<note>dnd</note>"), CannedStatus_Busy, CannedStatus_Busy},
        {open + person("<unknown/>"), CannedStatus_Other, CannedStatus_Available},
    };
    for (const auto& c : cases) {
        const XmlRoot root("<presence entity='sip:bob@example.com'>" + c.document + "</presence>");
        Presence presence;
        // Whether the parser skipped something is not asked here, since a status has to come out
        // either way.
        XmlParser().parse(root.root(), presence);
        EXPECT_EQ(cannedStatusFromPresence(presence, 0), c.standard) << c.document;
        EXPECT_EQ(cannedStatusFromPresence(presence, 1), c.alternate) << c.document;
    }
}

}  // namespace
}  // namespace Orvane::SipPresence
