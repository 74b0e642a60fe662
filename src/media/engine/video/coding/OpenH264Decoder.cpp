/*
 * Turns H.264 images into pictures from the caller's pool by means of OpenH264. Decode fails until
 * InitDecode has succeeded, and InitDecode may be called again to begin anew. Decode first looks
 * through the NAL units, then hands the whole image to the codec, sorts its state bits into
 * Failed, Damaged or Ok, and copies what came out. Whether pictures come out of order is
 * remembered from image to image until the next InitDecode.
 */
#include "OpenH264Decoder.h"

#include <libyuv/convert.h>

#include <utility>

#include "H264Units.h"
#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

OpenH264Decoder::OpenH264Decoder() {
    ISVCDecoder* codec = nullptr;
    if (WelsCreateDecoder(&codec) == 0) mCodec.reset(codec);
}

OpenH264Decoder::~OpenH264Decoder() {
    if (mIsOpen) mCodec->Uninitialize();
}

int OpenH264Decoder::InitDecode() {
    if (!mCodec) return -1;
    if (std::exchange(mIsOpen, false)) mCodec->Uninitialize();
    int quiet = WELS_LOG_QUIET;
    mCodec->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
    SDecodingParam parameters{};
    parameters.uiTargetDqLayer = 255;  // all
    parameters.eEcActiveIdc = ERROR_CON_FRAME_COPY_CROSS_IDR;
    parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
    mIsOpen = mCodec->Initialize(&parameters) == 0;
    mReorders = false;
    return mIsOpen ? 0 : -1;
}

VideoDecoder::Result OpenH264Decoder::Decode(const EncodedImage& image, VideoFramePool& pool,
                                             VideoFramePtr& out) {
    if (!mIsOpen) return Failed;
    if (image.bytes.empty()) return Ok;
    // The units are looked at before the codec sees a byte, since it takes its memory by the
    // sequence parameters. One refusal drops the whole image.
    for (const auto unit : splitH264(image.bytes)) {
        if (!isH264UnitModest(unit, kMostPixels)) return Failed;
        // Sticks once set: from then on a waiting picture may belong after a later one, and
        // takeWaiting would bring it out too early.
        mReorders |= isH264Bidirectional(unit);
    }
    std::uint8_t* planes[3]{};
    SBufferInfo info{};
    const int state = mCodec->DecodeFrameNoDelay(
        image.bytes.data(), static_cast<int>(image.bytes.size()), planes, &info);
    constexpr int kHard =
        dsInvalidArgument | dsInitialOptExpected | dsOutOfMemory | dsDstBufNeedExpan;
    constexpr int kLost = dsRefLost | dsBitstreamError | dsDepLayerLost | dsNoParamSets;
    if (state & kHard) return Failed;
    const bool isConcealed = (state & dsDataErrorConcealed) != 0;
    if (isConcealed) {
        Trace::write(TraceKind::Debug, "VideoCoding", -1,
                     "openh264 decoder error concealed for timestamp %u", image.timestamp);
    }
    // Something was lost and nothing put in its place: out is left as it was, and Damaged tells
    // the caller.
    if ((state & kLost) != 0 && !isConcealed) return Damaged;

    if (info.iBufferStatus != 1 && !mReorders) takeWaiting(planes, info);
    if (info.iBufferStatus == 1) {
        const SSysMEMBuffer& decoded = info.UsrData.sSystemBuffer;
        // Chroma planes have half the size, so odd sizes are cut to even ones: 641 x 361 gives 640
        // x 360. When the pool has none to give, the result is the same but out stays untouched.
        if (const auto picture = pool.take(decoded.iWidth & ~1, decoded.iHeight & ~1)) {
            libyuv::I420Copy(planes[0], decoded.iStride[0], planes[1], decoded.iStride[1],
                             planes[2], decoded.iStride[1], picture->planes[0].data(),
                             picture->strides[0], picture->planes[1].data(), picture->strides[1],
                             picture->planes[2].data(), picture->strides[2], picture->width,
                             picture->height);
            picture->timestamp = image.timestamp;
            picture->ntpMs = image.ntpMs;
            out = picture;
        }
    }
    return isConcealed ? Damaged : Ok;
}

/// Beyond the baseline profile the decoder keeps a picture until the next one comes, in case that
/// has to be shown first. Where only what is new is sent, it would be seen late, and the last one
/// never.
void OpenH264Decoder::takeWaiting(std::uint8_t** planes, SBufferInfo& info) {
    int waiting = 0;
    mCodec->GetOption(DECODER_OPTION_NUM_OF_FRAMES_REMAINING_IN_BUFFER, &waiting);
    if (waiting > 0) mCodec->FlushFrame(planes, &info);
}

}  // namespace engine
}  // namespace webrtc
