#include "BridgeMixer.h"

#include <algorithm>

#include "Conversation.h"
#include "Participant.h"
#include "UserAgentLog.h"

namespace recon {
namespace {

bool isPort(int port) {
    return port >= 0 && port < BridgeMixer::kPorts;
}

/// In a conversation that both are in.
void raise(std::int16_t& weight, int output, int input) {
    weight = std::max(weight, static_cast<std::int16_t>(output * input / 100 * 10));
}

}  // namespace

void BridgeMixer::calculateMixWeightsForParticipant(const Participant& participant) {
    const int port = participant.getConnectionPortOnBridge();
    LOG_AT(Info, kUserAgentLog,
           "calculatingMixWeigthsForParticipant, handle=" << participant.handle()
                                                          << ", bridgePort=" << port);
    if (!isPort(port)) return;
    mWeights[port].fill(0);
    for (auto& heard : mWeights) heard[port] = 0;
    for (const Conversation* conversation : participant.conversations()) {
        const MixGains own = conversation->gainsOf(participant);
        for (const Participant* member : conversation->members()) {
            const int other = member->getConnectionPortOnBridge();
            if (!isPort(other) || other == port) continue;
            const MixGains gains = conversation->gainsOf(*member);
            raise(mWeights[port][other], gains.output, own.input);
            raise(mWeights[other][port], own.output, gains.input);
        }
    }
}

}  // namespace recon
