#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane::RcsCapabilityDiscovery {

/// Something that a contact can do, by the feature tag that announces it (GSMA RCS, 3GPP IMS).
/// Applications may announce tags of their own; those of contacts are not reported.
struct ORVANE_API RcsCapability {
    orv::string featureTag;
    unsigned int id = 0;

    /// 1 to 19 are known. 0 on success; otherwise `out` stays as it was.
    static int getById(unsigned int id, RcsCapability& out);

    friend bool operator==(const RcsCapability& a, const RcsCapability& b) {
        return a.featureTag == b.featureTag;
    }
};

}  // namespace Orvane::RcsCapabilityDiscovery
