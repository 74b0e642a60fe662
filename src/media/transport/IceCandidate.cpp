/*
 * Prints candidates as text and packs a candidate's priority into one number.
 */
#include "IceCandidate.h"

#include <ostream>

namespace reTurn {

std::ostream& operator<<(std::ostream& out, const IceCandidate& candidate) {
    // Indexed by the candidate's type, so the order must follow CandidateType.
    static constexpr const char* kTypes[] = {"Host", "Srflx", "Prflx", "Relay", "Unknown"};
    return out << "[Type: " << kTypes[candidate.type] << ", Address: " << candidate.address
               << ", Component ID: " << candidate.component << ", Priority: " << candidate.priority
               << ", Foundation: " << candidate.foundation
               << ", Related Address: " << candidate.related << ']';
}

std::uint32_t computeCandidatePriority(unsigned typePreference, unsigned localPreference,
                                       unsigned component) {
    // Type outweighs local preference, which outweighs component: 126, 65535 and 1 give
    // 2130706431.
    return (typePreference << 24) + (localPreference << 8) + (256 - component);
}

}  // namespace reTurn
