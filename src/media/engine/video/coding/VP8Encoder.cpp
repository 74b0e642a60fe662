/*
 * Encodes I420 pictures to VP8 with libvpx at a constant bitrate. InitEncode only fills mConfig;
 * Encode opens the codec at the first picture and anew at a change of size, with the rates that
 * SetRates has left by then. The codec is given its own time, mTime, which Encode moves on in
 * bounded steps. It places no key frames by itself after its first, so later ones come from
 * requests or from the count in mSinceKeyFrame.
 */
#include "VP8Encoder.h"

#include <vpx/vp8cx.h>

#include <algorithm>

namespace webrtc {
inline namespace engine {
namespace {

constexpr int kClockRate = 90000;
constexpr int kSpeed = -6;  // negative: real time

/// A key frame may take the line for as long as this, in percent of a usual picture: the fewer
/// pictures there are, the more each one may take already.
unsigned largestKeyFrame(int framesPerSecond) {
    // At 30 pictures a second a usual one has 33 ms of the line, so 300 ms are nine of them, or
    // 900 percent. At 3 a second it would be 90, and the floor of 100 holds.
    constexpr int kMostMs = 300;
    return static_cast<unsigned>(std::max(framesPerSecond * kMostMs / 10, 100));
}

}  // namespace

VP8Encoder::~VP8Encoder() {
    close();
}

void VP8Encoder::close() {
    if (std::exchange(mIsOpen, false)) vpx_codec_destroy(&mCodec);
}

int VP8Encoder::InitEncode(const VideoCodec& settings, std::size_t /*payloadRoom*/) {
    close();
    mSettings = settings;
    if (vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &mConfig, 0) != VPX_CODEC_OK) return -1;
    mFramesPerSecond = std::clamp(settings.maxFramerate, 1, 60);
    mConfig.g_threads = 1;
    mConfig.g_timebase = {1, kClockRate};
    mConfig.g_lag_in_frames = 0;
    mConfig.g_pass = VPX_RC_ONE_PASS;
    mConfig.rc_end_usage = VPX_CBR;
    mConfig.rc_target_bitrate = static_cast<unsigned>(std::max(settings.startBitrate, 30));
    mConfig.rc_min_quantizer = 2;
    mConfig.rc_max_quantizer = 63;
    mConfig.rc_undershoot_pct = 100;
    mConfig.rc_overshoot_pct = 15;
    mConfig.rc_buf_initial_sz = 500;
    mConfig.rc_buf_optimal_sz = 600;
    mConfig.rc_buf_sz = 1000;
    // A share of the buffer, in percent, below which pictures are dropped. 0 turns this off for
    // screen sharing.
    mConfig.rc_dropframe_thresh = settings.screenSharing ? 0 : 30;
    mConfig.kf_mode = VPX_KF_DISABLED;
    return 0;
}

bool VP8Encoder::open(int width, int height) {
    close();
    mConfig.g_w = static_cast<unsigned>(width);
    mConfig.g_h = static_cast<unsigned>(height);
    if (vpx_codec_enc_init(&mCodec, vpx_codec_vp8_cx(), &mConfig, 0) != VPX_CODEC_OK) return false;
    mIsOpen = true;
    // Controls need an open context and are lost with it, so they are set again at each opening.
    vpx_codec_control(&mCodec, VP8E_SET_CPUUSED, kSpeed);
    vpx_codec_control(&mCodec, VP8E_SET_STATIC_THRESHOLD, mSettings.screenSharing ? 100U : 1U);
    vpx_codec_control(&mCodec, VP8E_SET_SCREEN_CONTENT_MODE, mSettings.screenSharing ? 1U : 0U);
    vpx_codec_control(&mCodec, VP8E_SET_MAX_INTRA_BITRATE_PCT, largestKeyFrame(mFramesPerSecond));
    return true;
}

int VP8Encoder::Encode(const VideoFrame& picture, bool keyFrame, EncodedImage& out) {
    out.bytes.clear();
    out.nals.clear();
    const bool isNewSize = mConfig.g_w != static_cast<unsigned>(picture.width) ||
                           mConfig.g_h != static_cast<unsigned>(picture.height);
    if ((!mIsOpen || isNewSize) && !open(picture.width, picture.height)) return -1;

    vpx_image_t image{};
    vpx_img_wrap(&image, VPX_IMG_FMT_I420, mConfig.g_w, mConfig.g_h, 1, picture.planes[0].data());
    for (std::size_t i = 0; i < 3; ++i) {
        // vpx_img_wrap takes the planes to follow one another without gaps, so their real places
        // and strides are put in afterwards. Nothing is copied.
        image.planes[i] = picture.planes[i].data();
        image.stride[i] = picture.strides[i];
    }
    const int usual = kClockRate / mFramesPerSecond;
    // The signed difference survives the wrap of the 32-bit timestamp: from 4,294,966,296 to 2,000
    // it is 3,000. For a repeated or older timestamp it is 0 or less, and the usual step is taken,
    // as libvpx needs times that rise.
    const auto passed = static_cast<std::int32_t>(picture.timestamp - mTimestamp);
    mTimestamp = picture.timestamp;
    // After a longer step it would take the pictures for rare ones, and spend a second's bytes on
    // one of them.
    mTime += passed > 0 ? std::min(passed, usual) : usual;
    // With an interval of 3, the third picture after a key frame is forced. If the codec drops
    // that one, the count stays high and the next is forced instead.
    const bool isDue =
        mSettings.keyFrameInterval > 0 && ++mSinceKeyFrame >= mSettings.keyFrameInterval;
    const vpx_enc_frame_flags_t flags = keyFrame || isDue ? VPX_EFLAG_FORCE_KF : 0;
    if (vpx_codec_encode(&mCodec, &image, mTime, static_cast<unsigned long>(usual), flags,
                         VPX_DL_REALTIME) != VPX_CODEC_OK) {
        return -1;
    }
    out.width = picture.width;
    out.height = picture.height;
    out.timestamp = picture.timestamp;
    out.ntpMs = picture.ntpMs;
    out.keyFrame = false;
    vpx_codec_iter_t place = nullptr;
    // Without a packet the picture was dropped: bytes stay empty and the result is still 0.
    while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(&mCodec, &place)) {
        if (packet->kind != VPX_CODEC_CX_FRAME_PKT) continue;
        const auto* bytes = static_cast<const std::uint8_t*>(packet->data.frame.buf);
        out.bytes.insert(out.bytes.end(), bytes, bytes + packet->data.frame.sz);
        out.keyFrame |= (packet->data.frame.flags & VPX_FRAME_IS_KEY) != 0;
    }
    if (out.keyFrame) mSinceKeyFrame = 0;
    return 0;
}

int VP8Encoder::SetRates(int kbps, int framesPerSecond) {
    const auto rate = static_cast<unsigned>(std::max(kbps, 30));
    const int frames = std::clamp(framesPerSecond, 1, 60);
    // Encode reads mFramesPerSecond for its step, but the limit for key frames has to be told to
    // the codec.
    if (std::exchange(mFramesPerSecond, frames) != frames && mIsOpen) {
        vpx_codec_control(&mCodec, VP8E_SET_MAX_INTRA_BITRATE_PCT, largestKeyFrame(frames));
    }
    if (mConfig.rc_target_bitrate == rate) return 0;
    mConfig.rc_target_bitrate = rate;
    return mIsOpen && vpx_codec_enc_config_set(&mCodec, &mConfig) != VPX_CODEC_OK ? -1 : 0;
}

}  // namespace engine
}  // namespace webrtc
