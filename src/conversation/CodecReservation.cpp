/*
 * Keeps one call's share of the codecs that can run out. A new description first gives back the
 * old share, then reserves line by line and strikes out what was not granted; the peer's answer
 * shrinks the share further, and the destructor returns the rest.
 */
#include "CodecReservation.h"

#include <algorithm>

#include "media/sdp/SdpBodyConverter.h"
#include "media/session/MediumRules.h"
#include "sip/message/SdpContents.h"

namespace recon {

CodecReservation::CodecReservation() = default;

CodecReservation::~CodecReservation() {
    if (mFactory) mFactory->releaseCodecs(mCodecs);
}

void CodecReservation::take(std::shared_ptr<CodecFactory> factory,
                            resip::SdpContents& description) {
    // Has to come before mFactory is overwritten: codecs go back to the factory they were reserved
    // from.
    if (mFactory) mFactory->releaseCodecs(mCodecs);
    mFactory = std::move(factory);
    mCodecs.clear();
    for (resip::SdpMedium& line : description.session().media()) {
        if (line.port == 0) continue;
        SdpCodecs left = toSdpCodecList(line.codecs, line.name);
        mFactory->reserveCodecs(left);
        if (left.empty()) {
            line = refuseMedium(line);
            continue;
        }
        std::erase_if(line.codecs, [&](const auto& codec) {
            return std::none_of(left.begin(), left.end(), [&](const auto& one) {
                return static_cast<int>(one.payloadType) == codec.payloadType;
            });
        });
        mCodecs.insert(mCodecs.end(), left.begin(), left.end());
    }
}

void CodecReservation::keepAnswered(const resip::SdpContents& answer) {
    if (!mFactory) return;
    SdpCodecs answered;
    for (const resip::SdpMedium& line : answer.session().media()) {
        if (line.port == 0) continue;
        const SdpCodecs codecs = toSdpCodecList(line.codecs, line.name);
        answered.insert(answered.end(), codecs.begin(), codecs.end());
    }
    // Compares names, not payload types. Holding H264 and VP8 when the answer has only vp8 moves
    // H264 to the tail, which is given back; an answer with all lines at port 0 gives back
    // everything.
    const auto unused = std::partition(mCodecs.begin(), mCodecs.end(), [&](const auto& codec) {
        return std::any_of(answered.begin(), answered.end(), [&](const auto& one) {
            return resip::equalsNoCase(one.mimeSubtype, codec.mimeSubtype);
        });
    });
    mFactory->releaseCodecs({unused, mCodecs.end()});
    mCodecs.erase(unused, mCodecs.end());
}

}  // namespace recon
