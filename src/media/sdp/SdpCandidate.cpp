/*
 * Sorts candidates by falling priority, then by the fields that identify them, so that a std::set
 * refuses a second candidate equal in all of these.
 */
#include "SdpCandidate.h"

#include <tuple>

namespace sdpcontainer {

bool operator<(const SdpCandidate& a, const SdpCandidate& b) {
    const auto rest = [](const SdpCandidate& c) {
        return std::tie(c.foundation, c.component, c.transport, c.address, c.port, c.type,
                        c.relatedAddress, c.relatedPort);
    };
    return a.priority != b.priority ? a.priority > b.priority : rest(a) < rest(b);
}

}  // namespace sdpcontainer
