/*
 * Carries a change of the remote party from offer to address: a candidate waits in mOffering while
 * its offer is open, moves to mNext on acceptance and becomes the address once the media have
 * changed.
 */
#include "RemoteParty.h"

#include <utility>

namespace Orvane {
namespace SipConversation {

void RemoteParty::setAddress(const resip::NameAddr& address) {
    mAddress = address;
    mAddress.clearParams();
}

void RemoteParty::onMediaOffered(const resip::NameAddr* asserted,
                                 const resip::NameAddr& claimedName) {
    // A vouched address is compared with the address in use, an unvouched name with the earlier
    // claimed name, so a mere claim is not measured against a vouched address.
    const bool isSame =
        asserted ? asserted->uri() == mAddress.uri() : claimedName.uri() == mClaimedName.uri();
    mOffering.reset();
    if (!isSame) mOffering = {asserted ? *asserted : claimedName, claimedName};
}

void RemoteParty::onOfferAccepted() {
    // An empty candidate moves too, which clears an older mNext.
    mNext = std::exchange(mOffering, std::nullopt);
}

bool RemoteParty::onMediaChanged() {
    const auto next = std::exchange(mNext, std::nullopt);
    if (!next) return false;
    setAddress(next->address);
    mClaimedName = next->claimedName;
    return true;
}

bool RemoteParty::onRefreshed(const resip::NameAddr& asserted) {
    if (asserted.uri() == mAddress.uri()) return false;
    mNext = {asserted, mClaimedName};
    return onMediaChanged();
}

}  // namespace SipConversation
}  // namespace Orvane
