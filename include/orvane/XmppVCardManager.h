#pragma once

#include <orvane/XmppVCardHandler.h>

namespace Orvane {

class Phone;

namespace XmppVCard {

/// The cards on which people write who they are, with a photo.
///
///     cards->setHandler(account, &handler);
///     const auto card = cards->create(account);
///     // once the account is connected
///     cards->fetchVCard(card, "bob@example.org");
///
/// Any thread may call. Calls return at once and are carried out in their order on the phone's own
/// thread; one with a handle that does not exist does nothing.
class ORVANE_API XmppVCardManager {
public:
    /// Null for a null phone and for one that ends.
    static XmppVCardManager* getInterface(Phone* phone);

    virtual int setHandler(XmppAccountHandle account, XmppVCardHandler* handler) = 0;
    /// Once for an account, after `setHandler`.
    virtual XmppVCardHandle create(XmppAccountHandle account) = 0;
    virtual int fetchVCard(XmppVCardHandle handle, const orv::string& jid) = 0;
    /// Replaces the account's own card. Make the photo small, 100 KB at most: many servers end the
    /// connection for a card of 256 KB, and take only some KB a second, while all else waits.
    virtual int storeVCard(XmppVCardHandle handle, const XmppVCardDetail& detail) = 0;
    virtual int cancelVCardOperations(XmppVCardHandle handle) = 0;

protected:
    virtual ~XmppVCardManager() = default;
};

/// What programs that know more of the library can do with cards.
class ORVANE_API XmppVCardManagerInternal : public XmppVCardManager {
public:
    static XmppVCardManagerInternal* getInternalInterface(Phone* phone);

    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;
    /// Like `create`; internal observers hear the handle.
    virtual void createVCard(XmppAccountHandle account) = 0;
};

}  // namespace XmppVCard
}  // namespace Orvane
