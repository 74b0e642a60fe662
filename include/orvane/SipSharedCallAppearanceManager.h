#pragma once

#include <orvane/AbsentManager.h>
#include <orvane/String.h>

namespace Orvane::SipConversation {
struct MediaInfo;
}

namespace Orvane::SipSharedCallAppearance {

/// Not available: `getInterface` answers null.
class ORVANE_API SipSharedCallAppearanceManager {
public:
    static SipSharedCallAppearanceManager* getInterface(Phone* phone);

    virtual unsigned int scapRetrieve(unsigned int handle, const orv::string& address,
                                      int appearance, const SipConversation::MediaInfo& media) = 0;
    /// The same as scapRetrieve.
    virtual unsigned int scapUnhold(unsigned int handle, const orv::string& address, int appearance,
                                    const SipConversation::MediaInfo& media) {
        return scapRetrieve(handle, address, appearance, media);
    }

protected:
    virtual ~SipSharedCallAppearanceManager() = default;
};

ORVANE_ABSENT_MANAGER(SipSharedCallAppearanceStateManager, SipSharedCallAppearanceManager);

}  // namespace Orvane::SipSharedCallAppearance
