/*
 * Takes the input as an SDP offer and answers it once for each of three security modes. An answer
 * goes through its text form and is then planned into streams, as is a new offer made after it.
 * Aborts if the answer has another number of media, or a plan with a direction has an empty
 * sendRemote.
 */
#include "conversation/SdpRules.h"

#include <cstdlib>

#include "conversation/ConversationProfile.h"
#include "media/codecs/CodecFactoryImpl.h"
#include "media/transport/MediaStream.h"
#include "sip/message/SdpContents.h"

using namespace recon;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

MediaTerms wantedBy(SecureMediaMode mode) {
    MediaTerms terms;
    terms.fingerprint = "AA:BB";
    terms.audio.direction = terms.video.direction = MediaDirection::SendReceive;
    terms.audio.secureMode = terms.video.secureMode = mode;
    const auto suite = flowmanager::AesCm128Tag80;
    terms.audio.keys = {{suite, std::string(30, 'k')}};
    return terms;
}

}  // namespace

/// Whatever a caller offers: our answer has a line for each of his, in his order, and can be read.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) try {
    // Static, so both are built once and serve all inputs of the process.
    static const ConversationProfile profile(std::make_shared<resip::MasterProfile>());
    static webrtc_recon::CodecFactoryImpl codecs;
    const resip::SdpContents offer{std::string(reinterpret_cast<const char*>(data), size)};
    readOffer(offer, profile, codecs);
    for (const auto mode : {SecureMediaMode::None, SecureMediaMode::Sdes, SecureMediaMode::Dtls}) {
        const MediaTerms wanted = wantedBy(mode);
        const auto answer = makeAnswer(offer, wanted, profile, codecs, nullptr);
        if (!answer) continue;
        require(answer->session().media().size() == offer.session().media().size());
        // Plans are made from the text read back, not from the answer object, so what writing
        // loses is missing here too.
        const resip::SdpContents sent{answer->bodyData()};
        for (const auto& plan : planStreams(sent, &offer, wanted, codecs)) {
            require(plan.direction == MediaDirection::None || !plan.sendRemote.empty());
        }
        // The plans are dropped; the calls are made for what happens inside them.
        planStreams(makeOffer(wanted, profile, codecs, &sent), &offer, wanted, codecs);
    }
    return 0;
} catch (const resip::ParseException&) {
    return 0;
}
