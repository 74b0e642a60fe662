#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::RcsProvision {

class ORVANE_API RcsProvisionManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kModuleDisabled = -1;

    /// Null: this library has no such module.
    static RcsProvisionManager* getInterface(Phone* phone);

protected:
    virtual ~RcsProvisionManager() = default;
} ORVANE_ABSENT_MANAGER_BODY(RcsProvisionManager, Phone);

}  // namespace Orvane::RcsProvision
