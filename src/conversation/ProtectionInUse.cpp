/*
 * Remembers from each stream plan how a medium is protected, and bends the next offer and answer
 * towards it. Call follow when a plan takes effect, or the other two work from old values.
 */
#include "ProtectionInUse.h"

#include <algorithm>
#include <utility>

#include "media/session/MediaLine.h"
#include "media/session/MediumRules.h"
#include "sip/message/SdpContents.h"

namespace recon {

void ProtectionInUse::follow(const StreamPlan& plan) {
    Medium& medium = mMedia[static_cast<std::size_t>(plan.type)];
    if (plan.secureMode == SecureMediaMode::Dtls) {
        medium.isDtlsServer = !plan.isDtlsClient;
    } else if (plan.secureMode == SecureMediaMode::Sdes) {
        medium.suite = plan.localKey.suite;
    }
}

void ProtectionInUse::putFirst(MediaTerms& terms) const {
    for (const MediaType type : kMediaTypes) {
        auto& keys = terms[type].keys;
        const auto suite = mMedia[static_cast<std::size_t>(type)].suite;
        // Stable, so the other suites keep their preference: A, B, C with B in use becomes B, A,
        // C. Without a match nothing moves.
        std::stable_partition(keys.begin(), keys.end(),
                              [&](const auto& key) { return key.suite == suite; });
    }
}

void ProtectionInUse::keepRoles(const resip::SdpContents& offer, resip::SdpContents& answer) const {
    const auto offered = offer.session().media();
    for (std::size_t i = 0; i < offered.size(); ++i) {
        const auto type = typeOf(offered[i].name);
        const bool isServer = type && mMedia[static_cast<std::size_t>(*type)].isDtlsServer;
        // Lines are paired by index, so the answer needs a line for each one offered.
        if (isServer) stayDtlsServer(offered[i], answer.session().media()[i]);
    }
}

}  // namespace recon
