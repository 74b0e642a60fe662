#pragma once

#include "RtpOptions.h"

namespace webrtc_recon {

class EngineInterfaces;

/// Sends less in Opus while packets get lost, and more again when they arrive, between two phones
/// that have agreed on it. Phone's worker.
class OpusAdaptation {
public:
    OpusAdaptation(EngineInterfaces& engine, int channel) : mEngine(engine), mChannel(channel) {}

    /// With each start. Both sides name a tag; its letters decide.
    void start(bool isOpus, const resip::Data& ours, const resip::Data& theirs);
    /// How long the peer lets a packet be; 0: as long as we like.
    void setLongestPacket(int ms) { mLongestPacketMs = ms; }

    /// `outputs` counts the blocks of 10 ms since the latest loss.
    void onPacketsLost(int outputs, int packets);
    /// Every 10 s.
    void onTick();

private:
    void setPacketSize(int samples);

    EngineInterfaces& mEngine;
    const int mChannel;
    int mLongestPacketMs = 0;
};

}  // namespace webrtc_recon
