/*
 * Picks between what a medium says itself and what its session says for all.
 */
#include "SdpMedium.h"

namespace resip {

SdpMedium::SdpMedium(Data name, int port, Data protocol)
    : name(std::move(name)), port(port), protocol(std::move(protocol)) {}

// One own attribute hides all session values of that name; the two are never merged.
const SdpAttributes& SdpMedium::attributesFor(std::string_view name) const noexcept {
    return mDefaults && !mAttributes.exists(name) ? mDefaults->attributes : mAttributes;
}

std::span<const SdpConnection> SdpMedium::connections() const noexcept {
    if (!mConnections.empty() || !mDefaults || mDefaults->connection.address.empty()) {
        return mConnections;
    }
    return {&mDefaults->connection, 1};
}

}  // namespace resip
