/*
 * Offers H.264 in up to two forms, one for each packetization mode, and fits what is sent to the
 * peer's level. The setters change a setting and then call describe, which rebuilds the list of
 * forms that offers are made from. For a peer's description, negotiateFormatParameters derives
 * size, frame rate and bitrate from its level, while adjustOutgoingCodec writes the matching
 * answer.
 */
#include "OpenH264CodecImpl.h"

#include <algorithm>
#include <charconv>

#include "FormatParameters.h"
#include "media/sdp/SdpCodec.h"
#include "sip/message/SdpLines.h"

namespace webrtc_recon {
namespace {

constexpr int kMode0Type = 127, kMode1Type = 126;
constexpr int kOwnLevel = 51;
// Used when a peer gives no profile-level-id or one that cannot be read.
constexpr int kUnsaidLevel = 20;
constexpr std::string_view kBaseline = "4280";

/// 31 is level 3.1.
int levelOf(std::string_view formatParameters) {
    const auto profile = formatParameter(formatParameters, "profile-level-id");
    int level = 0;
    if (!profile || profile->size() != 6) return kUnsaidLevel;
    const char* const end = profile->data() + 6;
    // The last two of the six hex digits are the level: "42801f" ends in 1f, which is 31.
    const auto [stop, error] = std::from_chars(profile->data() + 4, end, level, 16);
    return error == std::errc() && stop == end ? level : kUnsaidLevel;
}

std::string describeLevel(std::string_view profile, int level) {
    constexpr char digits[] = "0123456789abcdef";
    // The reverse of levelOf, two hex digits: 51 becomes "33", so our own offer says 428033.
    return "profile-level-id=" + std::string(profile) + digits[level >> 4 & 15] +
           digits[level & 15];
}

int modeOf(std::string_view formatParameters) {
    return formatNumber(formatParameters, "packetization-mode", 0, 255).value_or(0);
}

struct Limits {
    int level;
    int width, height, framerate;
};
/// What is sent to a peer of each level. What a level has at 30 pictures a second, it has at all.
constexpr Limits kLimits[] = {{10, 176, 144, 15},  {11, 320, 240, 10},   {12, 352, 288, 15},
                              {21, 352, 288, 30},  {22, 720, 480, 15},   {30, 720, 480, 30},
                              {31, 1280, 720, 30}, {255, 1920, 1080, 30}};

int mostKbps(int level) {
    struct Row {
        int level, kbps;
    };
    for (const auto& [upTo, kbps] :
         {Row{10, 64}, Row{11, 192}, Row{12, 384}, Row{13, 768}, Row{21, 1200}}) {
        if (level <= upTo) return kbps;
    }
    return 2000;
}

/// The level that a peer reaches which names a rate of macroblocks beyond its own.
int levelFor(int macroblocksPerSecond) {
    struct Row {
        int below, level;
    };
    // The bounds are exclusive: 108000, which is 1280x720 at 30 pictures a second, is not below
    // the last one and gives 31.
    for (const auto& [below, level] : {Row{3000, 10}, Row{6000, 11}, Row{11880, 12}, Row{19800, 20},
                                       Row{20250, 21}, Row{40500, 22}, Row{108000, 30}}) {
        if (macroblocksPerSecond < below) return level;
    }
    return 31;
}

}  // namespace

OpenH264CodecImpl::OpenH264CodecImpl(const webrtc::VideoCodec& engineCodec)
    : ZmsiVideoCodec({"H.264", 90, 90000, 90000}, "H264"),
      mEngineCodec(engineCodec),
      mPayloadTypes{kMode0Type, kMode1Type},
      mLevel(kOwnLevel) {
    maxInstances = 3;
    describe();
}

void OpenH264CodecImpl::describe() {
    mForms.clear();
    // The preferred mode comes first, as the order of the forms is the order of the offer.
    for (const int mode : {mPrefersMode0 ? 0 : 1, mPrefersMode0 ? 1 : 0}) {
        if (!mHasMode[mode]) continue;
        Form form{mEngineCodec,
                  describeLevel(kBaseline, mLevel) + ";packetization-mode=" + std::to_string(mode)};
        form.codec.plType = mPayloadTypes[mode];
        form.codec.packetizationMode = mode;
        form.codec.level = mLevel;
        mForms.push_back(std::move(form));
    }
}

void OpenH264CodecImpl::setPayloadType(int type) {
    // Runs over the old forms before describe clears them. The preferred mode gets the type given
    // and the other the one below: 127, then 126. A mode that is off keeps its type.
    for (const Form& form : mForms) mPayloadTypes[form.codec.packetizationMode] = type--;
    describe();
}

void OpenH264CodecImpl::setPreferSingleNalUnitMode(bool prefer) {
    mPrefersMode0 = prefer;
    describe();
}

void OpenH264CodecImpl::setLevel(int level) {
    mLevel = level;
    describe();
}

void OpenH264CodecImpl::setModeEnabled(int mode, bool enabled) {
    // The last remaining mode cannot be switched off: when the other is already off, this one
    // stays on, so there is a form to offer.
    mHasMode[mode] = enabled || !mHasMode[1 - mode];
    describe();
}

bool OpenH264CodecImpl::meansTheSame(std::string_view own, std::string_view remote) const {
    // Profile and level may differ, since the level is settled afterwards; a missing mode counts
    // as 0.
    return modeOf(own) == modeOf(remote);
}

void OpenH264CodecImpl::negotiateFormatParameters(std::string_view remote,
                                                  webrtc::VideoCodec& sent) const {
    int level = levelOf(remote);
    if (const auto rate = formatNumber(remote, "max-mbps", 1, 100'000'000)) {
        // The extra rate can raise the level but not lower it: level 13 with max-mbps=108000 is
        // treated as 31, which allows 1280x720 at 2000 kbps.
        level = std::max(level, levelFor(*rate));
    }
    sent.level = std::min(level, kOwnLevel);
    sent.profile = 1;
    sent.packetizationMode = modeOf(remote);
    // A row is found for every level, because the level was capped at 51 and the last row reaches
    // 255. Level 20 takes the row of 21.
    const Limits limits = *std::find_if(std::begin(kLimits), std::end(kLimits),
                                        [&](const auto& row) { return sent.level <= row.level; });
    sent.maxFramerate = std::min(sent.maxFramerate, limits.framerate);
    sent.width = std::min(sent.width, limits.width);
    sent.height = std::min(sent.height, limits.height);
    const int most = mostKbps(sent.level);
    // 0 means that no limit was set, so it must not go into the minimum.
    sent.maxBitrate = sent.maxBitrate == 0 ? most : std::min(sent.maxBitrate, most);
    sent.targetBitrate = sent.maxBitrate;
    // The maximum is applied last and wins over the floor of 100: at level 10 the start is 64.
    sent.startBitrate = std::min(std::max(sent.startBitrate, 100), sent.maxBitrate);
}

/// RFC 6184 8.2.2: the profile is the peer's, the level at most his.
void OpenH264CodecImpl::adjustOutgoingCodec(const sdpcontainer::SdpCodec& offered,
                                            resip::SdpCodec& written) const {
    const auto theirs = formatParameter(offered.formatParameters, "profile-level-id");
    const bool isSaid = theirs && theirs->size() == 6;
    const std::string_view profile = isSaid ? theirs->substr(0, 4) : kBaseline;
    const int mode = modeOf(offered.formatParameters);
    // An offer of 42e01f with mode 1 is answered by the same values; one without parameters gets
    // 428014 and mode 0.
    written.formatParameters =
        describeLevel(profile, std::min(levelOf(offered.formatParameters), kOwnLevel)) +
        ";packetization-mode=" + std::to_string(mode);
}

}  // namespace webrtc_recon
