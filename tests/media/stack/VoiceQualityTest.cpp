/*
 * Pins the call rating to worked numbers for delay, scattered loss, late packets and bursts, then
 * checks that the report's text keeps its form under a foreign locale and with line breaks in a
 * name. Each loss pattern has 1000 packets with 50 missing, so that differences come from how they
 * went missing.
 */
#include "media/stack/VoiceQuality.h"

#include <gtest/gtest.h>

#include <locale>

#include "media/stack/QualityReport.h"

namespace webrtc_recon {
namespace {

TEST(VoiceQuality, FallsWithLossAndDelay) {
    VoiceQuality clean("PCMU", 20);
    clean.setReceived(1000);
    EXPECT_DOUBLE_EQ(clean.rating(0), 93.2);
    EXPECT_NEAR(VoiceQuality::meanOpinion(93.2), 4.4, 0.05);
    // 150 ms cost 3.6, or 0.024 a millisecond. At that slope 400 ms would still leave 83.6, so the
    // limit of 65 demands a steeper fall for long delays.
    EXPECT_NEAR(clean.rating(150), 89.6, 0.1);
    EXPECT_LT(clean.rating(400), 65);

    // Every 20th packet, alone: 95 * 5 / (5 + 25.1) = 15.8 less.
    VoiceQuality alone("PCMU", 20);
    for (int i = 0; i < 50; ++i) alone.lost(19, 1);
    EXPECT_NEAR(alone.rating(0), 77.4, 0.1);
    auto metrics = alone.metrics({});
    // 50 of 1000 times 256 is 12.8, rounded to 13. No loss counts as a burst, so the gaps have the
    // same density.
    EXPECT_EQ(metrics.lossRate, 13);  // of 256
    EXPECT_EQ(metrics.burstDuration, 0);
    EXPECT_EQ(metrics.gapDensity, 13);

    // Some of them did come, but too late: that sounds the same.
    alone.setArrived(970, 20);
    EXPECT_NEAR(alone.rating(0), 77.4, 0.1);
    EXPECT_EQ(alone.metrics({}).lossRate, 8);
    EXPECT_EQ(alone.metrics({}).discardRate, 5);

    // As many at once are worse.
    VoiceQuality burst("PCMU", 20);
    for (int i = 0; i < 5; ++i) burst.lost(190, 10);
    EXPECT_LT(burst.rating(0), alone.rating(0) - 2);
    metrics = burst.metrics({});
    EXPECT_EQ(metrics.lossRate, 13);
    EXPECT_GT(metrics.burstDensity, 200);
    // Ten packets of 20 ms.
    EXPECT_NEAR(metrics.burstDuration, 200, 60);
}

/// As std::locale::global(std::locale("de_DE.UTF-8")) makes them.
struct GermanNumbers : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    // The character with value 3, for groups of three digits: 5000 would become 5.000.
    std::string do_grouping() const override { return "\3"; }
};

TEST(QualityReport, StaysInItsLinesWhateverTheApplicationsLocale) {
    // Must precede text(), as streams take the global locale when they are made. The new locale
    // owns the facet, so nobody deletes it here.
    std::locale::global(std::locale(std::locale(), new GermanNumbers));
    QualityReport report;
    report.kind = QualityReport::Kind::Session;
    report.callId = "6dg37f1890463@[2001:db8::1]";
    // The line break would start a forged line of its own; its two characters are expected back as
    // two spaces.
    report.identities.localId = "Alice\r\nCallID: forged";
    report.local = {resip::Tuple("2001:db8::1", 5000), 0x1a3b5c7d};
    report.codec = "PCMU";
    report.packetMs = 20;
    report.localMetrics = VoiceQuality("PCMU", 20).metrics({});
    const std::string text = report.text().toString();
    EXPECT_TRUE(
        text.starts_with("VQSessionReport: CallTerm\r\nCallID: " + report.callId.toString() +
                         "\r\nLocalID: Alice  CallID: forged\r\n"))
        << text;
    EXPECT_NE(text.find("\r\nLocalAddr: IP=2001:db8::1 PORT=5000 SSRC=0x1a3b5c7d\r\n"),
              std::string::npos);
    // A comma here would be the locale's. No packet was counted, and the score is still that of a
    // clean call.
    EXPECT_NE(text.find("MOSLQ=4.4"), std::string::npos) << text;
}

}  // namespace
}  // namespace webrtc_recon
