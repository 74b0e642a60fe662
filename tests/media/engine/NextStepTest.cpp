/*
 * Checks a decision table: each row describes the state of the playout as an Outlook and names the
 * Step that nextStep() must choose. The line is looked at first, where 480 is enough to play and
 * 479 is not. After that the next packet counts, then the gap before it and whether that gap is a
 * loss. A surplus in the line leads to shortening only where stretching is allowed and there is
 * enough sound to work on.
 */
#include "media/engine/jitter/NextStep.h"

#include <gtest/gtest.h>

namespace webrtc {
namespace {

constexpr auto Unknown = Outlook::Packet::Unknown, None = Outlook::Packet::None,
               Here = Outlook::Packet::Here;

TEST(NextStep, FollowsFromTheNumbers) {
    const struct {
        const char* when;
        // Fields that a row leaves out keep their defaults, so each row shows just what matters.
        // With an excess of 9600, a line of 480 fetches more, 960 shortens only if nothing can be
        // added, and 1440 shortens at once.
        Outlook outlook;
        Step step;
    } cases[] = {
        {"there is enough", {.line = 480, .isTalking = true}, {Step::Play}},
        {"the line is short", {.line = 479, .isTalking = true}, {Step::Fetch}},
        {"nothing has come", {.isTalking = true, .next = None}, {Step::Fill, 480}},
        {"it goes on", {.isTalking = true, .next = Here}, {Step::Decode, 0}},
        {"a packet is missing",
         {.isTalking = true, .next = Here, .gap = 960, .isLoss = true},
         {Step::Fill, 960}},
        {"nothing was said for a while",
         {.excess = 100, .isTalking = true, .next = Here, .gap = 960},
         {Step::Wait, 480}},
        {"the voice is about to begin", {.next = Here, .gap = 100}, {Step::Decode, 0}},
        {"it comes late, and others will",
         {.excess = -480, .isTalking = true, .next = Here, .gap = -480},
         {Step::Decode, 0}},
        {"it comes late, which is rare",
         {.isTalking = true, .next = Here, .gap = -480},
         {Step::Decode, 480}},
        {"the sound is too soon",
         {.line = 480, .excess = -500, .isTalking = true, .mayStretch = true},
         {Step::Lengthen}},
        {"the sound is late, and more of it is needed to make it shorter",
         {.line = 480, .excess = 9600, .isTalking = true, .mayStretch = true},
         {Step::Fetch}},
        {"that has come",
         {.line = 960, .excess = 9600, .isTalking = true, .mayStretch = true, .next = Here},
         {Step::Decode, 0}},
        {"there is no more",
         {.line = 960, .excess = 9600, .isTalking = true, .mayStretch = true, .next = None},
         {Step::Shorten, 9600}},
        {"more of it is behind a hole",
         {.line = 960,
          .excess = 9600,
          .isTalking = true,
          .mayStretch = true,
          .next = Here,
          .gap = 480,
          .isLoss = true},
         {Step::Shorten, 9600}},
        {"there is as much as it takes",
         {.line = 1440, .excess = 9600, .isTalking = true, .mayStretch = true},
         {Step::Shorten, 9600}},
    };
    for (const auto& c : cases) EXPECT_EQ(nextStep(c.outlook), c.step) << c.when;
}

}  // namespace
}  // namespace webrtc
