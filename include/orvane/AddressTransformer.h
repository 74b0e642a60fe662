#pragma once

#include <orvane/Export.h>
#include <orvane/Result.h>
#include <orvane/String.h>

namespace Orvane {

struct AddressTransformContext {
    /// What the address is for: 1 calls and file transfer, 2 presence, 4 messages and chat.
    int usage = 1;
    /// The domain of the account in use.
    orv::string domain;
};

/// Turns an address as a person types it into the URI that is called or written to.
class ORVANE_API AddressTransformer {
public:
    /// 0, or kFailed when there is no such URI: `result` then holds the address as it was.
    virtual int transform(const orv::string& address, AddressTransformContext context,
                          orv::string& result) = 0;
    virtual ~AddressTransformer() = default;
};

}  // namespace Orvane
