#include "CodecFactoryImpl.h"

#include <algorithm>
#include <tuple>

#include "G729CodecImpl.h"
#include "OpusCodecImpl.h"
#include "media/engine/VoECodec.h"
#include "media/sdp/SdpCodec.h"

namespace webrtc_recon {
namespace {

/// The plainest of its forms; null when the engine does not have it.
const webrtc::CodecInst* findEngineCodec(std::string_view name) {
    for (const auto& codec : webrtc::VoECodec::codecs()) {
        if (resip::equalsNoCase(codec.plname, name)) return &codec;
    }
    return nullptr;
}

/// Names under which old phones offer G.711, and variants of G.729 that understand each other.
std::string_view usualName(std::string_view name) {
    if (resip::equalsNoCase(name, "G711U")) return "PCMU";
    if (resip::equalsNoCase(name, "G711A")) return "PCMA";
    if (resip::equalsNoCase(name, "G729A")) return "G729";
    return name;
}

bool meansTheSame(const sdpcontainer::SdpCodec& a, const sdpcontainer::SdpCodec& b) {
    const std::string_view name = usualName(a.mimeSubtype);
    if (!resip::equalsNoCase(name, usualName(b.mimeSubtype))) return false;
    if (resip::equalsNoCase(name, "opus")) return a.rate == b.rate;
    // Some write the 16000 that G.722 samples at, others the 8000 of RFC 3551.
    const bool rate = a.rate == b.rate || resip::equalsNoCase(name, "G722");
    return rate && std::max(a.channels, 1u) == std::max(b.channels, 1u);
}

}  // namespace

CodecFactoryImpl::CodecFactoryImpl() {
    struct Plain {
        const char* name;
        int payloadType;
        ZmsiCodec::Facts facts;
        const char* formatParameters;
    };
    for (const auto& plain : std::initializer_list<Plain>{
             {"telephone-event", 101, {"telephone-event", 0, 0, 0}, "0-15"},
             {"PCMU", 0, {"G711 uLaw", 50, 80000, 80000}, ""},
             {"PCMA", 8, {"G711 aLaw", 50, 80000, 80000}, ""},
             {"G722", 9, {"G.722", 70, 80000, 80000}, ""},
         }) {
        const auto* found = findEngineCodec(plain.name);
        if (!found) continue;
        webrtc::CodecInst codec = *found;
        codec.pltype = plain.payloadType;
        mAudio.push_back(std::make_shared<ZmsiCodec>(plain.facts, codec, plain.formatParameters));
    }
    if (const auto* opus = findEngineCodec("opus")) {
        mAudio.push_back(std::make_shared<OpusCodecImpl>(*opus));
    }
    if (const auto* g729 = findEngineCodec("G729")) {
        mAudio.push_back(std::make_shared<G729CodecImpl>(*g729));
    }
}

CodecFactoryImpl::Codecs CodecFactoryImpl::audioCodecs() const {
    const auto rank = [](const std::shared_ptr<ZmsiCodec>& codec) {
        return std::tuple(codec->priority, -codec->facts.qualityScore);
    };
    Codecs sorted = mAudio;
    std::stable_sort(sorted.begin(), sorted.end(),
                     [&](const auto& a, const auto& b) { return rank(a) < rank(b); });
    return sorted;
}

std::shared_ptr<ZmsiCodec> CodecFactoryImpl::getAudioCodecByName(std::string_view name,
                                                                 int rate) const {
    const auto found = std::find_if(mAudio.begin(), mAudio.end(), [&](const auto& codec) {
        return codec->is(name) &&
               (rate == -1 || rate == codec->codec.plfreq || rate == codec->rtpRate());
    });
    return found == mAudio.end() ? nullptr : *found;
}

std::shared_ptr<ZmsiCodec> CodecFactoryImpl::getAudioCodecByDisplayName(
    std::string_view name) const {
    const auto found = std::find_if(mAudio.begin(), mAudio.end(), [&](const auto& codec) {
        return resip::equalsNoCase(codec->facts.displayName, name);
    });
    return found == mAudio.end() ? getAudioCodecByName(name, -1) : *found;
}

void CodecFactoryImpl::getSdpCodecs(bool audio, bool /*video*/, bool disabledToo,
                                    recon::SdpCodecs& list) {
    if (!audio) return;
    for (const auto& codec : audioCodecs()) {
        if (!codec->enabled && !disabledToo) continue;
        const webrtc::CodecInst& engine = codec->codec;
        sdpcontainer::SdpCodec line;
        line.payloadType = static_cast<unsigned>(engine.pltype);
        line.mimeType = "audio";
        line.mimeSubtype = codec->name();
        line.rate = static_cast<unsigned>(codec->rtpRate());
        line.packetTime = static_cast<unsigned>(engine.pacsize * 1000 / engine.plfreq) * 1000;
        line.channels = codec->is("opus") ? 2 : 1;  // RFC 7587 7: always 2
        line.formatParameters = codec->formatParameters;
        list.push_back(std::move(line));
    }
}

void CodecFactoryImpl::adjustOutgoingCodec(const resip::Data& name, int rate,
                                           const sdpcontainer::SdpCodec& negotiated,
                                           resip::SdpCodec& written) {
    if (const auto codec = getAudioCodecByName(name, rate)) {
        codec->adjustOutgoingCodec(negotiated, written);
    }
}

std::optional<sdpcontainer::SdpCodec> CodecFactoryImpl::findMatchingCodec(
    recon::SdpCodecs& known, const recon::SdpCodecs& candidates,
    const sdpcontainer::SdpCodec& wanted, int& index) {
    if (known.empty()) getSdpCodecs(true, true, true, known);
    const auto found =
        std::find_if(candidates.begin(), candidates.end(), [&](const auto& candidate) {
            return meansTheSame(wanted, candidate) &&
                   std::any_of(known.begin(), known.end(), [&](const auto& codec) {
                       return resip::equalsNoCase(codec.mimeType, candidate.mimeType) &&
                              meansTheSame(codec, candidate);
                   });
        });
    if (found == candidates.end()) {
        index = -1;
        return std::nullopt;
    }
    index = static_cast<int>(found - candidates.begin());
    return *found;
}

}  // namespace webrtc_recon
