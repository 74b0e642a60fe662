#pragma once

#include <span>

#include "CodecInst.h"
#include "Forward.h"

namespace webrtc {
inline namespace engine {

/// What a channel sends, and which payload types it understands.
class VoECodec {
public:
    static VoECodec* GetInterface(VoiceEngine* engine);

    /// Every codec there is, with the table's own payload types. Any thread, without an engine.
    static std::span<const CodecInst> codecs();

    virtual int NumOfCodecs() = 0;
    virtual int GetCodec(int index, CodecInst&) = 0;

    /// While the channel sends, the codec begins with the next packet.
    virtual int SetSendCodec(int channel, const CodecInst&) = 0;
    virtual int GetSendCodec(int channel, CodecInst&) = 0;

    /// That of the packet decoded last; -1 before.
    virtual int GetRecCodec(int channel, CodecInst&) = 0;

    /// Binds a payload type; type -1 unbinds the codec. A type that another codec holds moves to
    /// the new one. Type 13 is comfort noise without being bound (RFC 3551).
    virtual int SetRecPayloadType(int channel, const CodecInst&) = 0;

    /// Binds these and unbinds all others. A codec may have several types: GetRecPayloadType tells
    /// the first.
    virtual int SetRecPayloadTypes(int channel, std::span<const CodecInst>) = 0;

    /// Fills in the type bound to this name, rate and number of channels; -1 when there is none.
    virtual int GetRecPayloadType(int channel, CodecInst&) = 0;

    /// Sends nothing in silence, for codecs of 8 kHz. Mode 3 hears the least as speech. Without
    /// `comfortNoise` the silence is not described to the peer.
    virtual int SetVADStatus(int channel, bool on, int mode = 0, bool disableDTX = false,
                             bool comfortNoise = true) = 0;

    /// 0 also for codecs that have none.
    virtual int SetCodecFECStatus(int channel, bool on) = 0;

protected:
    ~VoECodec() = default;
};

}  // namespace engine
}  // namespace webrtc
