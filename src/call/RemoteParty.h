#pragma once

#include <optional>

#include "CallEvents.h"
#include "sip/message/NameAddr.h"

namespace Orvane {
namespace SipConversation {

/// Who is at the other end of a call. A server can put somebody else there while it goes on: that
/// shows when media are offered anew, and is told once they are there; or the server just says so.
class RemoteParty {
public:
    /// As applications see it.
    const resip::NameAddr& address() const noexcept { return mAddress; }
    void setAddress(const resip::NameAddr& address);
    /// What its own messages say. Nobody vouches for it, but it tells one party from the next.
    void setClaimedName(const resip::NameAddr& name) { mClaimedName = name; }

    template <typename Event>
    void describe(Event& event) const {
        event.remoteAddress = readableAddress(mAddress);
        event.remoteDisplayName = mAddress.displayName();
    }

    /// `asserted` null: no server vouches for whoever offers.
    void onMediaOffered(const resip::NameAddr* asserted, const resip::NameAddr& claimedName);
    void onOfferAccepted();
    /// True when the accepted offer has put somebody else here.
    bool onMediaChanged();
    /// True when the server vouches for somebody else now, while the media stay as they are.
    bool onRefreshed(const resip::NameAddr& asserted);

private:
    struct Successor {
        resip::NameAddr address, claimedName;
    };

    resip::NameAddr mAddress;
    resip::NameAddr mClaimedName;
    std::optional<Successor> mOffering, mNext;
};

}  // namespace SipConversation
}  // namespace Orvane
