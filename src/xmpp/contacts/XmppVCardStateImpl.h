#pragma once

#include <orvane/XmppVCardStateManager.h>

#include <map>
#include <mutex>
#include <string>

namespace Orvane::XmppVCard {

/// The last card of each address, for each handle. Keeps nothing until it is switched on.
class XmppVCardStateImpl final : public XmppVCardStateManager {
public:
    void switchOn();
    void onFetched(const VCardFetchedEvent& event);
    void onResult(const VCardOperationResultEvent& event);
    void forget(XmppVCardHandle vcard);

    int getState(XmppVCardHandle vcard, const orv::string& jid, XmppVCardStatus& state) override;
    int getAllStates(XmppVCardHandle vcard, orv::vector<XmppVCardState>& states) override;
    int getStateForAccount(XmppAccountHandle account, orv::vector<XmppVCardState>& states) override;
    int getAllStates(orv::vector<XmppVCardState>& states) override;

private:
    /// Appends those that `isWanted`. kFailed when there are none.
    template <typename IsWanted>
    int collect(orv::vector<XmppVCardState>& states, IsWanted isWanted);

    std::mutex mMutex;
    bool mIsOn = false;
    std::map<std::pair<XmppVCardHandle, std::string>, XmppVCardState> mStates;  ///< by address, too
};

}  // namespace Orvane::XmppVCard
