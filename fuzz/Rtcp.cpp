/*
 * Runs the input through an RtcpReceiver, then parses it separately and has checkCopy write, read
 * and write again the reports in it, aborting if the two written forms differ.
 */
#include <cstdlib>

#include "media/engine/rtp/RtcpReceiver.h"

using namespace webrtc;

namespace {

/// What we read we must be able to write, and read again.
template <class Kind>
void checkCopy(const RtcpPacket& packet) {
    const auto read = Kind::read(packet);
    if (!read) return;
    std::vector<std::uint8_t> first(70'000), second(70'000);
    resip::ByteWriter firstOut(first), secondOut(second);
    read->write(firstOut);
    const auto copy = RtcpPacket::parse(firstOut.written());
    if (!copy || copy->size() != 1) std::abort();
    const auto again = Kind::read(copy->front());
    if (!again) std::abort();
    again->write(secondOut);
    // Both buffers are cut to what was written, so a difference in length counts as well as one in
    // content.
    first.resize(firstOut.size());
    second.resize(secondOut.size());
    if (first != second) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::uint32_t kOurs = 0x0a0b0c0d;  // in the corpus
    const std::span bytes(data, size);
    RtcpReceiver receiver(kOurs);
    receiver.receive(bytes, std::uint64_t{1} << 40);
    receiver.takeReferenceTimes(std::uint64_t{2} << 40);
    // value_or() returns the vector by value, so the loop keeps it alive; a failed parse gives an
    // empty one and no turns.
    for (const auto& packet : RtcpPacket::parse(bytes).value_or(std::vector<RtcpPacket>())) {
        if (packet.type == ExtendedReport::kType) {
            checkCopy<ExtendedReport>(packet);
        } else if (packet.type == Report::kSender || packet.type == Report::kReceiver) {
            checkCopy<Report>(packet);
        }
    }
    return 0;
}
