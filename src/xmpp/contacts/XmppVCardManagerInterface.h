#pragma once

#include <orvane/XmppVCardManager.h>

#include "XmppVCardHandlerInternal.h"
#include "XmppVCardManagerImpl.h"
#include "XmppVCardStateImpl.h"

namespace Orvane::XmppVCard {

/// The module behind XmppVCardManager.
class XmppVCardManagerInterface final
    : public XmppAccount::XmppFeatureModule<XmppVCardManagerInterface, XmppVCardManagerImpl,
                                            XmppVCardHandler, XmppVCardManagerInternal> {
public:
    XmppVCardManagerInterface(PhoneInterface* phone, XmppAccount::XmppAccountInterface* accounts);

    XmppVCardStateImpl& states() { return mStates; }
    void onUnknownHandle(const std::string& operation, XmppVCardHandle handle);

    XmppVCardHandle create(XmppAccountHandle account) override;
    int fetchVCard(XmppVCardHandle handle, const orv::string& jid) override;
    int storeVCard(XmppVCardHandle handle, const XmppVCardDetail& detail) override;
    int cancelVCardOperations(XmppVCardHandle handle) override;
    void createVCard(XmppAccountHandle account) override { create(account); }

private:
    XmppVCardStateImpl mStates;
};

}  // namespace Orvane::XmppVCard
