#include "base/ByteReader.h"
#include "media/engine/coding/CodecTable.h"
#include "media/engine/jitter/JitterBuffer.h"
#include "media/engine/rtp/ModuleRtpRtcpImpl.h"

using namespace webrtc;

namespace {

struct Nobody final : ModuleRtpRtcpImpl::Client {
    bool sendRtp(std::span<const std::uint8_t>) override { return true; }
    bool sendRtcp(std::span<const std::uint8_t>) override { return true; }
};

}  // namespace

/// A byte with a length, a byte with the milliseconds until then, a packet; and so on. All that a
/// peer sends has to end as sound.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Nobody client;
    ModuleRtpRtcpImpl module(client);
    JitterBuffer jitter;
    for (const CodecInst& codec : CodecTable::codecs()) {
        auto decoder = CreateAudioDecoder(CodecTable::decoderIdentifier(codec));
        if (decoder) jitter.bind(static_cast<std::uint8_t>(codec.pltype), std::move(decoder));
    }
    resip::ByteReader reader({data, size});
    std::int64_t now = 1000, played = 1000;
    std::array<std::int16_t, 480> block;
    while (reader.left() != 0) {
        const std::size_t length = reader.u8();
        now += reader.u8();
        for (; played < now; played += 10) jitter.pull(block);
        const auto packet = module.received(reader.bytes(std::min(length, reader.left())));
        if (packet) jitter.insert(*packet);
    }
    for (int i = 0; i < 20; ++i) jitter.pull(block);
    for (JitterReport report; jitter.nextReport(report);) {
    }
    jitter.statistics();
    return 0;
}
