#pragma once

#include <orvane/AddressTransformer.h>

namespace Orvane {

/// Completes a number or a user name with the account's domain, and reduces every other address to
/// scheme, user, host and port. "+49 (0)170 / 123-45 67" becomes +491701234567. What a phone uses
/// until it is given another transformer, and what that one can fall back on. Keeps no state: any
/// thread may call it.
class ORVANE_API DefaultAddressTransformer : public AddressTransformer {
public:
    int transform(const orv::string& address, AddressTransformContext context,
                  orv::string& result) override;
};

}  // namespace Orvane
