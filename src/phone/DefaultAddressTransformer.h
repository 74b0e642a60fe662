#pragma once

#include <orvane/AddressTransformer.h>

namespace Orvane {

/// Completes a number or a user name with the account's domain, and reduces every other address to
/// scheme, user, host and port. Keeps no state: any thread may call it.
class DefaultAddressTransformer final : public AddressTransformer {
public:
    int transform(const orv::string& address, AddressTransformContext context,
                  orv::string& result) override;
};

}  // namespace Orvane
