/*
 * Writes the quality report of a call as lines of text: first its kind, the ids and the addresses,
 * then the local metrics and, where there are any, the remote ones. text() sets locale and number
 * format once on a single stream, and the helpers write to that stream, so whatever one of them
 * changes there holds for the lines that follow. Both blocks of metrics carry the same period and
 * go through writeMetrics().
 */
#include "QualityReport.h"

#include <iomanip>
#include <locale>
#include <sstream>

namespace webrtc_recon {
namespace {

constexpr int kUnavailable = 127;
constexpr const char* kEnd = "\r\n";

std::ostream& operator<<(std::ostream& out, const QualityReport::End& end) {
    // Hex stays set on a stream until it is changed, so it is taken back after the SSRC; otherwise
    // later whole numbers such as ports would come out in hex.
    return out << "IP=" << end.address.addressText() << " PORT=" << end.address.getPort()
               << " SSRC=0x" << std::hex << end.ssrc << std::dec;
}

/// Names and addresses come from peers: a line break in one would begin a line of the report.
resip::Data oneLine(const resip::Data& text) {
    resip::Data line = text;
    for (std::size_t i = 0; i < line.size(); ++i) {
        // Where char is signed, the bytes of a UTF-8 letter are negative and would be blanked
        // without the cast.
        if (static_cast<unsigned char>(line[i]) < ' ') line[i] = ' ';
    }
    return line;
}

void writeMetrics(std::ostream& out, const webrtc::RTCPVoIPMetric& metrics) {
    // Shares are in 256ths: 64 becomes 25.0.
    const auto percent = [](int share) { return share * 100 / 256.0; };
    // Two fields share one byte, and the shift binds before the mask: 0xB5 gives JBA=3 from bits 4
    // and 5 and JBR=5 from the low four.
    out << "JitterBuffer:JBA=" << (metrics.RXconfig >> 4 & 3) << " JBR=" << (metrics.RXconfig & 15)
        << " JBN=" << metrics.JBnominal << " JBM=" << metrics.JBmax << " JBX=" << metrics.JBabsMax
        << kEnd;
    out << "PacketLoss:NLR=" << percent(metrics.lossRate) << " JDR=" << percent(metrics.discardRate)
        << kEnd;
    // Gmin is a single byte, which a stream would print as a character without the cast.
    out << "BurstGapLoss:BLD=" << percent(metrics.burstDensity) << " BD=" << metrics.burstDuration
        << " GLD=" << percent(metrics.gapDensity) << " GD=" << metrics.gapDuration
        << " GMIN=" << int(metrics.Gmin) << kEnd;
    out << "Delay:RTD=" << metrics.roundTripDelay << " ESD=" << metrics.endSystemDelay << kEnd;

    // Holds the heading until the first estimate is written and a space from then on. The check at
    // the end uses this: if all four values are unavailable, neither heading nor line end is
    // written.
    const char* gap = "QualityEst:";
    const auto estimate = [&](const char* name, int value, int unit) {
        if (value == kUnavailable) return;
        // The unit brings tenths back to whole points: a MOSLQ of 41 is written as 4.1, an Rfactor
        // of 93 as 93.0.
        out << gap << name << '=' << static_cast<double>(value) / unit;
        gap = " ";
    };
    estimate("RCQ", metrics.Rfactor, 1);
    estimate("EXTRO", metrics.extRfactor, 1);
    estimate("MOSLQ", metrics.MOSLQ, 10);
    estimate("MOSCQ", metrics.MOSCQ, 10);
    if (*gap == ' ') out << kEnd;
}

}  // namespace

resip::Data QualityReport::text() const {
    std::ostringstream out;
    out.imbue(std::locale::classic());  // the application may have chosen another
    out << std::fixed << std::setprecision(1);
    out << (kind == Kind::Session ? "VQSessionReport: CallTerm" : "VQIntervalReport") << kEnd;
    out << "CallID: " << oneLine(callId) << kEnd;
    out << "LocalID: " << oneLine(identities.localId) << kEnd;
    out << "RemoteID: " << oneLine(identities.remoteId) << kEnd;
    out << "OrigID: " << oneLine(identities.originatorId) << kEnd;
    out << "LocalGroup: " << oneLine(identities.localGroup) << kEnd;
    out << "RemoteGroup: " << oneLine(identities.remoteGroup) << kEnd;
    out << "LocalAddr: " << local << kEnd;
    out << "RemoteAddr: " << remote << kEnd;

    const auto writePeriod = [&] {
        const auto time = [&](std::time_t seconds) {
            std::tm utc{};
            // Times are in UTC, as the Z at the end says. gmtime_r fills our own structure, where
            // gmtime would use one shared between threads.
            gmtime_r(&seconds, &utc);
            out << std::put_time(&utc, "%Y-%m-%dT%H:%M:%SZ");
        };
        out << "Timestamps:START=";
        time(period.start);
        out << " STOP=";
        time(period.stop);
        out << kEnd;
    };
    out << "LocalMetrics:" << kEnd;
    writePeriod();
    // packetMs must not be 0. The division is in whole numbers: 20 ms give 50 packets a second, 30
    // ms give 33.
    out << "SessionDesc:PT=" << payloadType << " PD=" << codec << " SR=" << rate
        << " FD=" << packetMs << " FPP=1 PPS=" << 1000 / packetMs << " PLC=3" << kEnd;
    writeMetrics(out, localMetrics);
    if (remoteMetrics) {
        out << "RemoteMetrics:" << kEnd;
        // There is no separate period for the peer's metrics, so the local one is repeated.
        writePeriod();
        writeMetrics(out, *remoteMetrics);
    }
    return std::move(out).str();
}

}  // namespace webrtc_recon
