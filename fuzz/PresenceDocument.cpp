/*
 * Reads presence XML into a Presence, writes it, and aborts if a second pass over that output
 * changes it.
 */
#include <orvane/SipPresenceXml.h>

#include <cstdint>
#include <cstdlib>
#include <sstream>

#include "presence/CannedStatuses.h"

using namespace Orvane::SipPresence;

namespace {

std::string rewrite(const std::string& text) {
    const XmlRoot document(text);
    if (!document.root()) return {};
    Presence presence;
    XmlParser().parse(document.root(), presence);
    cannedStatusFromPresence(presence, CannedStatusMapping_Alternate);
    std::ostringstream out;
    XmlEncoder(out).encode(presence);
    return out.str();
}

}  // namespace

/// Whatever a contact says: what was read and written reads and writes the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string once = rewrite({reinterpret_cast<const char*>(data), size});
    // The first output is the reference, as the input may be laid out differently. An empty second
    // result differs from it too, so output without a root aborts.
    if (!once.empty() && rewrite(once) != once) std::abort();
    return 0;
}
