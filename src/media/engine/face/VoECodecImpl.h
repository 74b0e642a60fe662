/*
 * Declares the class that offers the codec table and the codec settings of a channel through the
 * VoECodec interface. It keeps nothing but a reference to the core, which must outlive it.
 */
#pragma once

#include "../EngineCore.h"
#include "../VoECodec.h"

namespace webrtc {
inline namespace engine {

class VoECodecImpl final : public VoECodec {
public:
    explicit VoECodecImpl(EngineCore& core) : mCore(core) {}

    // Counts the same table that GetCodec() indexes, so a loop from 0 up to this number,
    // exclusive, reaches each entry.
    int NumOfCodecs() override { return static_cast<int>(codecs().size()); }
    int GetCodec(int index, CodecInst& codec) override;
    int SetSendCodec(int channel, const CodecInst& codec) override;
    int GetSendCodec(int channel, CodecInst& codec) override;
    int GetRecCodec(int channel, CodecInst& codec) override;
    int SetRecPayloadType(int channel, const CodecInst& codec) override;
    int SetRecPayloadTypes(int channel, std::span<const CodecInst> codecs) override;
    int GetRecPayloadType(int channel, CodecInst& codec) override;
    int SetVADStatus(int channel, bool on, int mode, bool disableDTX, bool comfortNoise) override;
    int SetCodecFECStatus(int channel, bool on) override;

private:
    EngineCore& mCore;
};

}  // namespace engine
}  // namespace webrtc
