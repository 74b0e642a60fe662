/*
 * Answers codec questions and changes codec settings for a channel that is named by id. The
 * methods that take an id look the channel up in the core first and return -1 if there is none;
 * the work is then done by the channel or its send path. When the send codec or the receive
 * bindings change, the passthrough object in the core is told, so that it works with the current
 * codecs.
 */
#include "VoECodecImpl.h"

namespace webrtc {
inline namespace engine {

std::span<const CodecInst> VoECodec::codecs() {
    return CodecTable::codecs();
}

int VoECodecImpl::GetCodec(int index, CodecInst& codec) {
    // With n codecs the valid indexes are 0 to n - 1. The test for negative values must come
    // before the cast below, which would turn -1 into a huge unsigned index.
    if (index < 0 || index >= NumOfCodecs()) return mCore.fail(8005, "GetCodec() invalid index");
    codec = codecs()[static_cast<std::size_t>(index)];
    return 0;
}

int VoECodecImpl::SetSendCodec(int id, const CodecInst& codec) {
    const auto channel = mCore.channel(id, "SetSendCodec");
    if (!channel) return -1;
    // On failure the method leaves before hasSendCodec is touched, so a channel that had a codec
    // still counts as having one.
    if (!channel->sendPath().configure([&](auto& settings) { settings.codec = codec; })) {
        return mCore.fail(8005, "SetSendCodec() invalid codec");
    }
    channel->hasSendCodec = true;
    mCore.passthrough.updateCodecs(*channel);
    return 0;
}

int VoECodecImpl::GetSendCodec(int id, CodecInst& codec) {
    const auto channel = mCore.channel(id, "GetSendCodec");
    if (!channel) return -1;
    // Without this test the caller would be handed whatever codec the settings hold before one was
    // set.
    if (!channel->hasSendCodec) return mCore.hasNoAnswer(9033, "GetSendCodec() no codec is set");
    codec = channel->sendPath().settings().codec;
    return 0;
}

int VoECodecImpl::GetRecCodec(int id, CodecInst& codec) {
    const auto channel = mCore.channel(id, "GetRecCodec");
    if (!channel) return -1;
    const CodecInst* decoded = channel->lastDecoded();
    if (!decoded) return mCore.hasNoAnswer(9033, "GetRecCodec() nothing was decoded");
    codec = *decoded;
    return 0;
}

int VoECodecImpl::SetRecPayloadType(int id, const CodecInst& codec) {
    const auto channel = mCore.channel(id, "SetRecPayloadType");
    if (!channel) return -1;
    if (!channel->bind(codec)) return mCore.fail(8005, "SetRecPayloadType() invalid codec");
    mCore.passthrough.updateCodecs(*channel);
    return 0;
}

int VoECodecImpl::SetRecPayloadTypes(int id, std::span<const CodecInst> codecs) {
    const auto channel = mCore.channel(id, "SetRecPayloadTypes");
    if (!channel) return -1;
    // The result is kept until the passthrough has been updated, so the update happens even if the
    // binding reports a failure. SetRecPayloadType() differs: it returns before the update.
    const bool areKnown = channel->bindOnly(codecs);
    mCore.passthrough.updateCodecs(*channel);
    return areKnown ? 0 : mCore.fail(8005, "SetRecPayloadTypes() invalid codec");
}

int VoECodecImpl::GetRecPayloadType(int id, CodecInst& codec) {
    const auto channel = mCore.channel(id, "GetRecPayloadType");
    if (!channel) return -1;
    // The codec is both question and answer: the lookup uses what the caller filled in, and only
    // pltype is written back.
    const CodecInst* bound = channel->bound(codec);
    if (!bound) return mCore.fail(9033, "GetRecPayloadType() codec is not bound");
    codec.pltype = bound->pltype;
    return 0;
}

int VoECodecImpl::SetVADStatus(int id, bool on, int mode, bool disableDTX, bool comfortNoise) {
    const auto channel = mCore.channel(id, "SetVADStatus");
    if (!channel) return -1;
    if (mode < 0 || mode > 3) return mCore.fail(8005, "SetVADStatus() invalid mode");
    channel->sendPath().configure([&](auto& settings) {
        // Voice detection needs both flags: on = true with disableDTX = true still stores false.
        // The mode and the comfort noise flag are stored in either case.
        settings.vad = on && !disableDTX;
        settings.vadMode = mode;
        settings.comfortNoise = comfortNoise;
    });
    return 0;
}

int VoECodecImpl::SetCodecFECStatus(int id, bool on) {
    const auto channel = mCore.channel(id, "SetCodecFECStatus");
    if (!channel) return -1;
    channel->sendPath().configure([&](auto& settings) { settings.fec = on; });
    return 0;
}

}  // namespace engine
}  // namespace webrtc
