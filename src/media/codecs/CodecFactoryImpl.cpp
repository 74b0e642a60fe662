/*
 * Keeps one object per codec, built once from what the media engine reports, and answers from
 * these objects what a session description may contain. getSdpCodecs turns them into description
 * lines, findMatchingCodec compares lines of the other side with them, and adjustOutgoingCodec
 * lets the codec concerned correct a line before it goes out. Lookups and sorted lists hand out
 * shared pointers to the same objects, so a changed priority or switch shows in the next list. The
 * uses counted by reserveCodecs live there too, and stay taken until releaseCodecs gets the
 * remaining list back.
 */
#include "CodecFactoryImpl.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "G729CodecImpl.h"
#include "OpenH264CodecImpl.h"
#include "OpusCodecImpl.h"
#include "RtxCodecImpl.h"
#include "VP8CodecImpl.h"
#include "base/Log.h"
#include "media/engine/VoECodec.h"
#include "media/engine/video/ViECodec.h"
#include "media/sdp/SdpCodec.h"

namespace webrtc_recon {
namespace {

constexpr resip::Subsystem kCodecLog{"RESIP:APP"};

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

// Compares two audio lines by name, rate and channels. Both names go through usualName first, so
// G711U on one side matches PCMU on the other.
bool areSameSound(const sdpcontainer::SdpCodec& a, const sdpcontainer::SdpCodec& b) {
    const std::string_view name = usualName(a.mimeSubtype);
    if (!resip::equalsNoCase(name, usualName(b.mimeSubtype))) return false;
    // Channels are left out for Opus, so a line that does not say 2 still matches our own, which
    // does.
    if (resip::equalsNoCase(name, "opus")) return a.rate == b.rate;
    // Some write the 16000 that G.722 samples at, others the 8000 of RFC 3551.
    const bool rate = a.rate == b.rate || resip::equalsNoCase(name, "G722");
    // A count of 0 means that the line said nothing, which is the same as mono: 0 and 1 match, 0
    // and 2 do not.
    return rate && std::max(a.channels, 1u) == std::max(b.channels, 1u);
}

/// By priority, then the better codec first.
template <class Codecs>
Codecs sorted(Codecs codecs) {
    // The smaller tuple goes first, hence the minus sign: priority 1 precedes priority 2 whatever
    // the scores, and within one priority a score of 70 precedes 50.
    const auto rank = [](const auto& codec) {
        return std::tuple(codec->priority, -codec->facts.qualityScore);
    };
    // Stable, so that codecs equal in both values stay in the order in which the constructor made
    // them and offers do not change from call to call.
    std::stable_sort(codecs.begin(), codecs.end(),
                     [&](const auto& a, const auto& b) { return rank(a) < rank(b); });
    return codecs;
}

bool isTaken(const recon::SdpCodecs& list, unsigned type) {
    return std::any_of(list.begin(), list.end(),
                       [&](const auto& codec) { return codec.payloadType == type; });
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
        // A copy, because the payload type below is our choice and must not alter the engine's own
        // entry.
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
    for (const auto& codec : webrtc::ViECodec::codecs()) {
        if (codec.codecType == webrtc::VideoCodecType::VP8) {
            mVideo.push_back(std::make_shared<VP8CodecImpl>(codec));
        } else if (codec.codecType == webrtc::VideoCodecType::H264) {
            mVideo.push_back(std::make_shared<OpenH264CodecImpl>(codec));
        }
    }
    // Added without asking the engine, so a lookup of RTX finds an object; addVideo relies on
    // that.
    mVideo.push_back(std::make_shared<RtxCodecImpl>());

    for (const auto& audio : mAudio) {
        const webrtc::CodecInst& codec = audio->codec;
        LOG_AT(
            Debug, kCodecLog,
            "addAudioCodec: plname=" << codec.plname << ", pacsize=" << codec.pacsize
                                     << ", plfreq=" << codec.plfreq << ", pltype=" << codec.pltype
                                     << ", channels=" << codec.channels << ", rate=" << codec.rate);
    }
    for (const auto& video : mVideo) {
        for (const auto& form : video->forms()) {
            LOG_AT(Debug, kCodecLog,
                   "addVideoCodec: plname=" << video->name() << ", pltype=" << form.codec.plType);
        }
    }
}

CodecFactoryImpl::Codecs CodecFactoryImpl::audioCodecs() const {
    // The sort works on a copy of the list. mAudio keeps its order, which the lookups by name
    // depend on when several entries would match.
    return sorted(mAudio);
}
CodecFactoryImpl::VideoCodecs CodecFactoryImpl::videoCodecs() const {
    return sorted(mVideo);
}

std::shared_ptr<ZmsiVideoCodec> CodecFactoryImpl::getVideoCodecByName(std::string_view name) const {
    const auto found = std::find_if(mVideo.begin(), mVideo.end(),
                                    [&](const auto& codec) { return codec->is(name); });
    return found == mVideo.end() ? nullptr : *found;
}

std::shared_ptr<ZmsiVideoCodec> CodecFactoryImpl::getVideoCodecByDisplayName(
    std::string_view name) const {
    const auto found = std::find_if(mVideo.begin(), mVideo.end(), [&](const auto& codec) {
        return resip::equalsNoCase(codec->facts.displayName, name);
    });
    return found == mVideo.end() ? getVideoCodecByName(name) : *found;
}

std::shared_ptr<ZmsiCodec> CodecFactoryImpl::getAudioCodecByName(std::string_view name,
                                                                 int rate) const {
    // Either rate will do, because the rate at which a codec samples can differ from the one
    // written in session descriptions, and callers come with both.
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
    // The technical name is tried after no display name has matched in the whole list, so a
    // display name wins over another codec's technical name.
    return found == mAudio.end() ? getAudioCodecByName(name, -1) : *found;
}

// Appends a line for each form of a codec, since every form has its own payload type and
// parameters. Retransmission lines for H264 follow at the end, when the types of all other lines
// are known.
void CodecFactoryImpl::addVideo(bool disabledToo, recon::SdpCodecs& list) const {
    const auto add = [&](const resip::Data& name, int type, const resip::Data& formatParameters) {
        sdpcontainer::SdpCodec line;
        line.payloadType = static_cast<unsigned>(type);
        line.mimeType = "video";
        line.mimeSubtype = name;
        line.rate = 90000;
        line.packetTime = 0;
        line.formatParameters = formatParameters;
        list.push_back(std::move(line));
    };
    for (const auto& codec : videoCodecs()) {
        if (!codec->enabled && !disabledToo) continue;
        for (const auto& form : codec->forms()) {
            add(codec->name(), form.codec.plType, form.formatParameters);
        }
    }
    // RTX is not tested for null, as the constructor adds it unconditionally; H264 depends on the
    // engine and is tested.
    const auto rtx = getVideoCodecByName(RtxCodecImpl::kName);
    const auto h264 = getVideoCodecByName("H264");
    // Retransmission needs both codecs switched on. A list that includes disabled codecs gets no
    // such lines here either, even if both are on.
    if (!h264 || !(rtx->enabled && h264->enabled) || disabledToo) return;
    int type = 96;  // up from here: what is below looks like RTCP to some
    for (const auto& form : h264->forms()) {
        while (isTaken(list, static_cast<unsigned>(type))) ++type;
        // Each H264 form gets its own RTX line that names the form's payload type. The new line is
        // in the list when the next type is sought, so with 96 and 97 free the two forms get 96
        // and 97.
        add(rtx->name(), type, RtxCodecImpl::formatParametersFor(form.codec.plType));
    }
}

void CodecFactoryImpl::getSdpCodecs(bool audio, bool video, bool disabledToo,
                                    recon::SdpCodecs& list) {
    // Audio goes first because addVideo picks free payload types by looking at what is already in
    // the list.
    if (audio) addAudio(disabledToo, list);
    if (video) addVideo(disabledToo, list);
}

void CodecFactoryImpl::addAudio(bool disabledToo, recon::SdpCodecs& list) const {
    for (const auto& codec : audioCodecs()) {
        if (!codec->enabled && !disabledToo) continue;
        const webrtc::CodecInst& engine = codec->codec;
        sdpcontainer::SdpCodec line;
        line.payloadType = static_cast<unsigned>(engine.pltype);
        line.mimeType = "audio";
        line.mimeSubtype = codec->name();
        line.rate = static_cast<unsigned>(codec->rtpRate());
        // Microseconds, cut to whole milliseconds by the integer division: 160 samples at 8000 Hz
        // give 20, and so 20000.
        line.packetTime = static_cast<unsigned>(engine.pacsize * 1000 / engine.plfreq) * 1000;
        line.channels = codec->is("opus") ? 2 : 1;  // RFC 7587 7: always 2
        line.formatParameters = codec->formatParameters;
        list.push_back(std::move(line));
    }
}

void CodecFactoryImpl::adjustOutgoingCodec(const resip::Data& name, int rate,
                                           const sdpcontainer::SdpCodec& negotiated,
                                           resip::SdpCodec& written) {
    // Audio is looked up by name and rate, video by name alone. A line whose codec is in neither
    // list stays as it was written.
    if (const auto codec = getAudioCodecByName(name, rate)) {
        codec->adjustOutgoingCodec(negotiated, written);
    } else if (const auto video = getVideoCodecByName(name)) {
        video->adjustOutgoingCodec(negotiated, written);
    }
}

bool CodecFactoryImpl::meansTheSame(const sdpcontainer::SdpCodec& a,
                                    const sdpcontainer::SdpCodec& b) const {
    // The first line decides which rules apply. Its parameters are passed as our own and those of
    // the second as the remote ones, so the order of the arguments matters to codecs that treat
    // the two differently.
    const auto video = getVideoCodecByName(a.mimeSubtype);
    if (!video) return areSameSound(a, b);
    return video->is(b.mimeSubtype) && a.rate == b.rate &&
           video->meansTheSame(a.formatParameters, b.formatParameters);
}

void CodecFactoryImpl::reserveCodecs(recon::SdpCodecs& list) {
    // Codecs already counted for this list. The two H264 modes are two lines but one use, so the
    // second line must neither count again nor be dropped when the first has just taken the last
    // use.
    std::set<ZmsiVideoCodec*> reserved;
    std::erase_if(list, [&](const auto& line) {
        const auto codec = getVideoCodecByName(line.mimeSubtype);
        // Audio lines are not found here and stay, as do codecs with a negative maximum, which
        // have no limit.
        if (!codec || codec->maxInstances < 0 || reserved.count(codec.get())) return false;
        // Nothing is counted for a codec that is used up, and all its lines go: with a maximum of
        // 3 and 3 in use, both H264 modes disappear.
        if (codec->instances >= codec->maxInstances) return true;
        ++codec->instances;
        reserved.insert(codec.get());
        return false;
    });
    // The check below needs a copy, because erase_if moves elements within the list while it is
    // still asking about later ones.
    const recon::SdpCodecs left = list;
    std::erase_if(list, [&](const auto& line) {
        const auto repaired = RtxCodecImpl::repairedType(line.formatParameters);
        // An RTX line is useless without the codec it repairs: if type 126 was dropped above, the
        // RTX line that names 126 goes as well. A line that names no type becomes -1, which as
        // unsigned matches no payload type, and is dropped too.
        return resip::equalsNoCase(line.mimeSubtype, RtxCodecImpl::kName) &&
               !isTaken(left, static_cast<unsigned>(repaired.value_or(-1)));
    });
}

void CodecFactoryImpl::releaseCodecs(const recon::SdpCodecs& list) {
    std::set<ZmsiVideoCodec*> released;
    for (const auto& line : list) {
        const auto codec = getVideoCodecByName(line.mimeSubtype);
        // Mirrors reserveCodecs: one use per codec, however many lines it has. Codecs without a
        // limit were not counted, and the test for 0 keeps their number from going below it.
        if (!codec || codec->instances == 0 || !released.insert(codec.get()).second) continue;
        --codec->instances;
    }
}

std::optional<sdpcontainer::SdpCodec> CodecFactoryImpl::findMatchingCodec(
    recon::SdpCodecs& known, const recon::SdpCodecs& candidates,
    const sdpcontainer::SdpCodec& wanted, int& index) {
    // Includes disabled codecs, so a codec that is switched off still counts as known. The
    // caller's list is filled in place and can be passed again without being rebuilt.
    if (known.empty()) getSdpCodecs(true, true, true, known);
    const auto found =
        std::find_if(candidates.begin(), candidates.end(), [&](const auto& candidate) {
            return meansTheSame(wanted, candidate) &&
                   std::any_of(known.begin(), known.end(), [&](const auto& codec) {
                       // The media type is compared here because meansTheSame looks at the
                       // subtype, not at whether a line is audio or video.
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
