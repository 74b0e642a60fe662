/*
 * Encodes I420 pictures to H.264 with OpenH264 and lists where each NAL unit lies in the output.
 * InitEncode only fills the parameters; the codec is opened by the first Encode, when the picture
 * size is known, and again when that size changes. SetRates writes to the same parameters, so a
 * bitrate set before opening holds from the start. Requests for key frames pass through
 * isKeyFrameDue, which spaces them by the ntpMs of the pictures, not by a clock.
 */
#include "OpenH264Encoder.h"

#include <algorithm>

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::int64_t kBetweenKeyFramesMs = 1000;
constexpr int kForcedAtOnce = 3;
constexpr int kLeastKbps = 10;
constexpr std::size_t kStartCode = 4;

// The cast holds because the enum's values are ten times the level: 31 is level 3.1. What is not
// in the list, such as 33, becomes LEVEL_UNKNOWN.
ELevelIdc toLevel(int level) {
    for (const int known : {10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52}) {
        if (level == known) return static_cast<ELevelIdc>(level);
    }
    return LEVEL_UNKNOWN;
}

EProfileIdc toProfile(int profile) {
    return profile == 1 ? PRO_BASELINE : profile == 2 ? PRO_MAIN : PRO_UNKNOWN;
}

}  // namespace

OpenH264Encoder::OpenH264Encoder() {
    ISVCEncoder* codec = nullptr;
    if (WelsCreateSVCEncoder(&codec) == 0) mCodec.reset(codec);
}

OpenH264Encoder::~OpenH264Encoder() {
    if (mIsOpen) mCodec->Uninitialize();
}

int OpenH264Encoder::InitEncode(const VideoCodec& settings, std::size_t payloadRoom) {
    if (!mCodec) return -1;
    if (std::exchange(mIsOpen, false)) mCodec->Uninitialize();
    // It writes to standard error until it is told not to.
    int level = WELS_LOG_QUIET;
    mCodec->SetOption(ENCODER_OPTION_TRACE_LEVEL, &level);
    if (mCodec->GetDefaultParams(&mParameters) != 0) return -1;

    // Settings are in kilobits, the codec's rates in bits. The maximum is raised to the least rate
    // first, so that clamp gets no upper bound under its lower one: with maxBitrate 0 both most
    // and rate are 10,000.
    const int most = std::max(settings.maxBitrate, kLeastKbps) * 1000;
    const int rate = std::clamp(settings.startBitrate * 1000, kLeastKbps * 1000, most);
    mParameters.fMaxFrameRate = static_cast<float>(std::clamp(settings.maxFramerate, 1, 60));
    mParameters.iMaxBitrate = most;
    mParameters.iTargetBitrate = rate;
    mParameters.iComplexityMode = settings.screenSharing ? MEDIUM_COMPLEXITY : LOW_COMPLEXITY;
    mParameters.iMultipleThreadIdc = 1;
    mParameters.iRCMode = RC_TIMESTAMP_MODE;  // others leave out up to every seventh picture
    mParameters.iPaddingFlag = 0;
    mParameters.uiIntraPeriod = 0;
    // Counted in pictures; 0 means none by period. The period is at least three seconds at the
    // full frame rate: an interval of 60 at 30 pictures a second becomes 90.
    if (settings.keyFrameInterval > 0) {
        mParameters.uiIntraPeriod =
            static_cast<unsigned>(std::max(settings.keyFrameInterval, 3 * settings.maxFramerate));
    }
    mParameters.iMinQp = settings.screenSharing ? 20 : 5;
    mParameters.iMaxQp = 51;
    mParameters.bEnableFrameSkip = false;
    mParameters.iUsageType =
        settings.screenSharing ? SCREEN_CONTENT_REAL_TIME : CAMERA_VIDEO_REAL_TIME;
    mParameters.iSpatialLayerNum = 1;

    SSpatialLayerConfig& layer = mParameters.sSpatialLayers[0];
    layer.fFrameRate = mParameters.fMaxFrameRate;
    layer.iSpatialBitrate = rate;
    layer.iMaxSpatialBitrate = most;
    layer.uiProfileIdc = toProfile(settings.profile);
    layer.uiLevelIdc = toLevel(settings.level);
    // In mode 0 a NAL unit cannot be spread over several packets, so the codec itself must cut
    // slices that fit into payloadRoom. Otherwise a picture may be one slice of any length.
    if (settings.packetizationMode == 0) {  // each slice is a packet
        layer.sSliceArgument.uiSliceMode = SM_SIZELIMITED_SLICE;
        layer.sSliceArgument.uiSliceSizeConstraint = static_cast<unsigned>(payloadRoom);
        mParameters.uiMaxNalSize = static_cast<unsigned>(payloadRoom);
    } else {
        layer.sSliceArgument.uiSliceMode = SM_SINGLE_SLICE;
        mParameters.uiMaxNalSize = 0;
    }
    mKeyFrameMs = mHoldOffMs = 0;
    mForced = 0;
    return 0;
}

bool OpenH264Encoder::open(int width, int height) {
    Trace::write(TraceKind::Debug, "VideoCoding", -1, "OpenH264Encoder::Encode(..) %dx%d", width,
                 height);
    SSpatialLayerConfig& layer = mParameters.sSpatialLayers[0];
    mParameters.iPicWidth = layer.iVideoWidth = width;
    mParameters.iPicHeight = layer.iVideoHeight = height;
    layer.fFrameRate = mParameters.fMaxFrameRate;  // it refuses to begin with half of that
    if (mIsOpen) mCodec->Uninitialize();
    int format = videoFormatI420;
    mIsOpen = mCodec->InitializeExt(&mParameters) == 0;
    return mIsOpen && mCodec->SetOption(ENCODER_OPTION_DATAFORMAT, &format) == 0;
}

// Encode counts the forced pictures in mForced, the first one included. Say that one comes at
// 5000: it is forced, and another is set for 6000. Requests at 5200 and 5400 are granted, as
// mForced is 1 and then 2. One at 5600 finds 3 and is put off to 6400, a second after the latest
// key frame.
bool OpenH264Encoder::isKeyFrameDue(bool wanted, std::int64_t ntpMs) {
    if (mKeyFrameMs == 0) {
        // Who joins during the first second needs another.
        mHoldOffMs = ntpMs + kBetweenKeyFramesMs;
        return true;
    }
    // Needs no request now: it settles one that was put off, or the extra key frame after the
    // first.
    if (mHoldOffMs != 0 && ntpMs >= mHoldOffMs) {
        mHoldOffMs = 0;
        return true;
    }
    if (!wanted) return false;
    if (ntpMs - mKeyFrameMs > kBetweenKeyFramesMs || mForced < kForcedAtOnce) return true;
    mHoldOffMs = mKeyFrameMs + kBetweenKeyFramesMs;
    return false;
}

int OpenH264Encoder::Encode(const VideoFrame& picture, bool keyFrame, EncodedImage& out) {
    out.bytes.clear();
    out.nals.clear();
    out.keyFrame = false;
    if (!mCodec) return -1;
    const bool isNewSize =
        picture.width != mParameters.iPicWidth || picture.height != mParameters.iPicHeight;
    if ((!mIsOpen || isNewSize) && !open(picture.width, picture.height)) return -1;
    if (isKeyFrameDue(keyFrame, picture.ntpMs)) {
        ++mForced;
        mCodec->ForceIntraFrame(true);
    }

    SSourcePicture source{};
    source.iColorFormat = videoFormatI420;
    source.iPicWidth = picture.width;
    source.iPicHeight = picture.height;
    source.uiTimeStamp = picture.ntpMs;
    for (std::size_t i = 0; i < 3; ++i) {
        source.pData[i] = picture.planes[i].data();
        source.iStride[i] = picture.strides[i];
    }
    SFrameBSInfo info{};
    if (mCodec->EncodeFrame(&source, &info) != cmResultSuccess) return -1;
    // Left out by the codec: bytes stay empty and mKeyFrameMs is as before, so when the very first
    // picture is skipped, the next one still counts as the first.
    if (info.eFrameType == videoFrameTypeSkip) return 0;

    out.width = picture.width;
    out.height = picture.height;
    out.timestamp = picture.timestamp;
    out.ntpMs = picture.ntpMs;
    out.keyFrame = info.eFrameType == videoFrameTypeIDR;
    // Goes by what the codec made, not by what was asked, so key frames from its own period count
    // as well.
    if (out.keyFrame) mKeyFrameMs = picture.ntpMs;
    for (int i = 0; i < info.iLayerNum; ++i) {
        const SLayerBSInfo& layer = info.sLayerInfo[i];
        const std::uint8_t* unit = layer.pBsBuf;
        for (int nal = 0; nal < layer.iNalCount; ++nal) {
            // The length includes the start code, which stays in bytes but is left out of nals.
            // Units of 14 and 104 bytes give (4, 10) and (18, 100) within 118 bytes.
            const auto length = static_cast<std::size_t>(layer.pNalLengthInByte[nal]);
            if (length > kStartCode) {
                out.nals.emplace_back(out.bytes.size() + kStartCode, length - kStartCode);
            }
            out.bytes.insert(out.bytes.end(), unit, unit + length);
            unit += length;
        }
    }
    return 0;
}

int OpenH264Encoder::SetRates(int kbps, int framesPerSecond) {
    if (!mCodec) return -1;
    // A rate above the maximum would be refused, and the old one stay.
    const int rate = std::clamp(kbps * 1000, kLeastKbps * 1000, mParameters.iMaxBitrate);
    const auto frames = static_cast<float>(framesPerSecond);
    SSpatialLayerConfig& layer = mParameters.sSpatialLayers[0];
    // An unchanged rate is not sent again. While the codec is closed, a new one waits in
    // mParameters for open.
    if (rate != mParameters.iTargetBitrate) {
        mParameters.iTargetBitrate = layer.iSpatialBitrate = rate;
        SBitrateInfo info{SPATIAL_LAYER_ALL, rate};
        if (mIsOpen && mCodec->SetOption(ENCODER_OPTION_BITRATE, &info) != 0) return -1;
    }
    if (framesPerSecond > 0 && frames < mParameters.fMaxFrameRate && frames != layer.fFrameRate) {
        layer.fFrameRate = frames;
        float value = frames;
        if (mIsOpen && mCodec->SetOption(ENCODER_OPTION_FRAME_RATE, &value) != 0) return -1;
    }
    return 0;
}

}  // namespace engine
}  // namespace webrtc
