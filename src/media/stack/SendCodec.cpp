/*
 * Derives from the negotiated codec lists what a stream puts on the wire: the speech codec with
 * its payload type, the type for telephone events, and an unused type for keep-alive packets.
 * Payload types to send come from the peer's list, since the peer has to recognise them. The
 * functions keep no state and can be called in any order.
 */
#include "SendCodec.h"

#include <algorithm>

#include "media/codecs/CodecFactoryImpl.h"
#include "media/sdp/SdpCodec.h"

namespace webrtc_recon {
namespace {

bool isTelephoneEvent(const sdpcontainer::SdpCodec& codec) {
    return codec.mimeSubtype.equalsNoCase("telephone-event");
}

}  // namespace

webrtc::CodecInst chooseSendCodec(const CodecFactoryImpl& codecs, const recon::SdpCodecs& local,
                                  const recon::SdpCodecs& remote) {
    // The lists are paired by index; if their lengths differ, the surplus entries are ignored.
    for (std::size_t i = 0; i < std::min(local.size(), remote.size()); ++i) {
        if (isTelephoneEvent(local[i])) continue;
        const auto codec =
            codecs.getAudioCodecByName(local[i].mimeSubtype, static_cast<int>(local[i].rate));
        if (!codec) continue;
        // A copy, so that fitting it to the peer's parameters leaves the factory's entry
        // unchanged.
        webrtc::CodecInst sent = codec->codec;
        codec->negotiateFormatParameters(remote[i].formatParameters, sent);
        sent.pltype = static_cast<int>(remote[i].payloadType);
        return sent;
    }
    // The factory must know PCMU at 8000 Hz. The payload type here is the factory's, not one from
    // the peer's list.
    return codecs.getAudioCodecByName("PCMU", 8000)->codec;
}

int telephoneEventType(const recon::SdpCodecs& remote) {
    const auto found = std::find_if(remote.begin(), remote.end(), isTelephoneEvent);
    return found == remote.end() ? -1 : static_cast<int>(found->payloadType);
}

int keepAlivePayloadType(const recon::SdpCodecs& local, const recon::SdpCodecs& remote) {
    const auto isFree = [&](int type) {
        return std::none_of(local.begin(), local.end(),
                            [&](const auto& codec) { return int(codec.payloadType) == type; }) &&
               std::none_of(remote.begin(), remote.end(),
                            [&](const auto& codec) { return int(codec.payloadType) == type; });
    };
    // From the top of each range that RFC 3551 6 leaves to dynamic types or unassigned. 72 to 76
    // would pass for RTCP.
    struct Range {
        int from, to;
    };
    // The order is the preference: with 126 in the local list and 125 in the remote one, the
    // result is 124.
    for (const auto& [from, to] : std::initializer_list<Range>{
             {126, 96}, {127, 127}, {19, 19}, {95, 77}, {71, 35}, {30, 29}, {27, 27}, {24, 20}}) {
        for (int type = from; type >= to; --type) {
            if (isFree(type)) return type;
        }
    }
    return 19;
}

}  // namespace webrtc_recon
