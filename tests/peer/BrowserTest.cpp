/*
 * Holds calls between a phone and real browsers, with each test run once for each browser. The
 * page is told what to open and play, configure() sets the directions of the phone, an exchange
 * must return no complaint, and waitFor() must reach the wanted state. One browser serves all
 * calls of a test, while each Call brings a new phone.
 */
#include "BrowserCall.h"

namespace Orvane::PeerConnection {
namespace {

// Inactive pauses a medium that can be resumed later, unlike MediaDirection_None, with which the
// phone gives it up.
constexpr auto kOn = MediaDirection_SendRecv, kOff = MediaDirection_Inactive;

class Browsers : public testing::TestWithParam<const char*> {
protected:
    void SetUp() override {
        // prepare() returns what is missing, or null. After a skip the page stays null, but then
        // the body of the test does not run.
        if (const char* missing = Browser::prepare(GetParam())) GTEST_SKIP() << missing;
        page = std::make_unique<Browser>(GetParam());
    }
    std::unique_ptr<Browser> page;
};
INSTANTIATE_TEST_SUITE_P(Real, Browsers, testing::Values("chromium", "firefox-esr"),
                         [](const auto& its) {
                             // Test names may hold only letters, digits and underscores, so
                             // "firefox-esr" becomes "firefox". "chromium" has no hyphen, find()
                             // gives npos, and the name stays whole.
                             return std::string(its.param).substr(
                                 0, std::string_view(its.param).find('-'));
                         });

TEST_P(Browsers, BringTheirCameraLater) {
    for (const bool pageCalls : {true, false}) {
        SCOPED_TRACE(pageCalls ? "the page calls" : "the phone calls");
        Call call(*page);
        call.ask("open(), whistle()");
        call.configure(kOn, kOn);
        EXPECT_EQ(pageCalls ? call.pageOffers() : call.phoneOffers(), "");
        // When the page has called, its offer had sound alone, and an answer cannot add a medium,
        // so the phone's pictures need an offer of its own. In the other round this repeats an
        // exchange with nothing new.
        EXPECT_EQ(call.phoneOffers(), "");
        EXPECT_EQ(call.waitFor("sound both, pictures out"), "sound both, pictures out");
        call.ask("show()");
        EXPECT_EQ(call.pageOffers(), "");
        EXPECT_EQ(call.waitFor("sound both, pictures both"), "sound both, pictures both");
        call.configure(kOff, kOff);
        EXPECT_EQ(call.phoneOffers(), "");
        EXPECT_EQ(call.waitFor("sound none, pictures none"), "sound none, pictures none");
        call.configure(kOn, kOn);
        EXPECT_EQ(call.phoneOffers(), "");
        EXPECT_EQ(call.waitFor("sound both, pictures both"), "sound both, pictures both");
        if (pageCalls) {
            // Sound was agreed on first and has index 0, so this ends the pictures from the side
            // of the page. The other round ends them from the phone.
            call.ask("pc.getTransceivers()[1].stop()");
            EXPECT_EQ(call.pageOffers(), "");
        } else {
            call.configure(kOn, MediaDirection_None);
            EXPECT_EQ(call.phoneOffers(), "");
        }
        EXPECT_EQ(call.waitFor("sound both, pictures none"), "sound both, pictures none");
        EXPECT_EQ(call.heard().find("error"), std::string::npos) << call.heard();
    }
}

TEST_P(Browsers, MoveToAnotherNetwork) {
    Call call(*page);
    call.ask("open(), whistle(), show()");
    call.configure(kOn, kOn);
    EXPECT_EQ(call.phoneOffers(), "");
    EXPECT_EQ(call.waitFor("sound both, pictures both"), "sound both, pictures both");
    for (const bool later : {false, true}) {
        SCOPED_TRACE(later ? "its candidates come later" : "with its candidates");
        page->move();
        // This only asks for new ICE credentials. The next offer carries them, so an exchange has
        // to follow.
        call.ask("pc.restartIce()");
        EXPECT_EQ(call.pageOffers(later), "");
        call.ask("sleep(7)");  // so long a path lasts that nobody agrees to any more
        EXPECT_EQ(call.waitFor("sound both, pictures both"), "sound both, pictures both");
    }
}

TEST_P(Browsers, LeaveOnce) {
    Call call(*page);
    call.ask("open(), whistle(), show()");
    call.configure(kOn, kOn);
    EXPECT_EQ(call.pageOffers(), "");
    EXPECT_EQ(call.waitFor("sound both, pictures both"), "sound both, pictures both");
    call.ask("pc.close()");
    EXPECT_EQ(call.waitFor("sound none, pictures none"), "sound none, pictures none");
    const std::string heard = call.heard();
    EXPECT_NE(heard.find("error:7"), heard.npos) << heard;
    // The first and the last place are the same only if the word occurs once, so a second report
    // of the end would show here.
    EXPECT_EQ(heard.find("error"), heard.rfind("error")) << heard;
}

TEST_P(Browsers, TalkWithoutPicturesWhenTheyBundleAll) {
    for (const bool hasPictures : {false, true}) {
        SCOPED_TRACE(hasPictures ? "pictures" : "sound");
        Call call(*page);
        call.ask(hasPictures ? "open('max-bundle'), whistle(), show()"
                             : "open('max-bundle'), whistle()");
        call.configure(kOn, hasPictures ? kOn : MediaDirection_None);
        EXPECT_EQ(call.pageOffers(), "");
        EXPECT_EQ(call.waitFor("sound both, pictures none"), "sound both, pictures none");
        // With max-bundle the page wants one transport for everything. The phone must go on with
        // sound alone and report error:0 just when there were pictures to turn down. This has to
        // be read before the next exchange, which clears what was heard.
        EXPECT_EQ(call.heard().find("error:0") != std::string::npos, hasPictures) << call.heard();
        call.configure(kOff, hasPictures ? kOff : MediaDirection_None);
        EXPECT_EQ(call.phoneOffers(), "");
        EXPECT_EQ(call.waitFor("sound none, pictures none"), "sound none, pictures none");
        // Only the sound is resumed. Both sides then offer in turn, so each must cope with
        // pictures that were turned down before.
        call.configure(kOn, hasPictures ? kOff : MediaDirection_None);
        EXPECT_EQ(call.phoneOffers(), "");
        EXPECT_EQ(call.pageOffers(), "");
        EXPECT_EQ(call.waitFor("sound both, pictures none"), "sound both, pictures none");
    }
}

}  // namespace
}  // namespace Orvane::PeerConnection
