#pragma once

#include <orvane/XmppVCardManager.h>

namespace Orvane {
namespace XmppVCard {

/// What is known of one address.
struct XmppVCardStatus {
    XmppVCardDetail detail;
    int fetchResult = 0;  ///< of the last attempt; 0: it went well
    int storeResult = 0;
};

struct XmppVCardState {
    XmppVCardHandle vcard = 0;
    XmppAccountHandle account = 0;
    orv::string jid;
    XmppVCardStatus state;
};

/// Remembers the cards that were fetched since it was first asked for. Any thread.
class ORVANE_API XmppVCardStateManager {
public:
    static XmppVCardStateManager* getInterface(XmppVCardManager* manager);

    /// kFailed, and `state` unchanged, for what is not known.
    virtual int getState(XmppVCardHandle vcard, const orv::string& jid, XmppVCardStatus& state) = 0;
    // These add to what is in `states`.
    virtual int getAllStates(XmppVCardHandle vcard, orv::vector<XmppVCardState>& states) = 0;
    virtual int getStateForAccount(XmppAccountHandle account,
                                   orv::vector<XmppVCardState>& states) = 0;
    virtual int getAllStates(orv::vector<XmppVCardState>& states) = 0;

protected:
    virtual ~XmppVCardStateManager() = default;
};

}  // namespace XmppVCard
}  // namespace Orvane
