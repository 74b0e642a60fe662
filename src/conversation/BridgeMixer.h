#pragma once

#include <array>
#include <cstdint>

namespace recon {

class Participant;

/// How loud a member is in one conversation, in percent.
struct MixGains {
    int input = 100;   ///< how it hears the others
    int output = 100;  ///< how they hear it

    friend bool operator==(const MixGains&, const MixGains&) = default;
};

/// Who is how loud for whom on a bridge with ten ports. It follows from the conversations that
/// participants share. The phone's own mixer needs no bridge: its participants have no port there.
class BridgeMixer {
public:
    static constexpr int kPorts = 10;

    /// After the participant has come, gone, or changed places.
    void calculateMixWeightsForParticipant(const Participant& participant);
    /// In tenths of a percent: 1000 is full volume.
    int weight(int listener, int speaker) const { return mWeights[listener][speaker]; }

private:
    std::array<std::array<std::int16_t, kPorts>, kPorts> mWeights{};
};

}  // namespace recon
