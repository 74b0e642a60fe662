/*
 * Parses sound resources without playing them: parseToneUri splits a tone into event, length and
 * attenuation, and soundFile takes the file scheme off a path.
 */
#include "media/devices/SoundResource.h"

#include <gtest/gtest.h>

namespace Orvane::Media {
namespace {

TEST(SoundResource, Tones) {
    // Without parameters a tone has 200 ms and 10 dB. A star is event 10 and A is 12. An
    // attenuation of 40 or -1 falls back to 10, and a duration of -7 becomes 0.
    const struct {
        const char* resource;
        int event, ms, db;
    } cases[] = {
        {"tone:5", 5, 200, 10},
        {"tone:*;duration=300", 10, 300, 10},
        {"tone:A;duration=500;attdb=3", 12, 500, 3},
        {"tone:12;attdb=40", 12, 200, 10},
        {"tone:9;attdb=-1;duration=-7", 9, 0, 10},
    };
    for (const auto& c : cases) {
        const auto tone = parseToneUri(c.resource);
        ASSERT_TRUE(tone) << c.resource;
        EXPECT_EQ(tone->event, c.event) << c.resource;
        EXPECT_EQ(tone->ms, c.ms) << c.resource;
        EXPECT_EQ(tone->attenuationDb, c.db) << c.resource;
    }
    EXPECT_FALSE(parseToneUri("ring.wav"));
}

TEST(SoundResource, Files) {
    EXPECT_EQ(soundFile("/a b/ring.wav"), "/a b/ring.wav");
    EXPECT_EQ(soundFile("file:ring.wav"), "ring.wav");
    EXPECT_EQ(soundFile("file:///usr/ring.wav"), "/usr/ring.wav");
}

}  // namespace
}  // namespace Orvane::Media
