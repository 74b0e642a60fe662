#pragma once

#include <set>
#include <string>
#include <vector>

#include "xmpp/stream/Stream.h"

namespace Orvane::XmppAccount {

/// Makes an account invisible, or deaf to the presence of others, with lists that the server obeys
/// (XEP-0016). Of one stream.
///
/// The user's own lists are never written. While one of ours is active his default list does not
/// count, so ours repeat its rules behind their own.
class XmppPrivacyImpl {
public:
    explicit XmppPrivacyImpl(Xmpp::Stream& stream);

    /// An `item` of XEP-0016 without `order`, which our lists begin with. A second one that is the
    /// same changes nothing.
    void addPrivacyItem(Xmpp::Element item);

    bool isInvisible() const { return mIsInvisible; }
    /// Publish the account's presence anew once it is visible again.
    void setInvisible(bool on);
    void setBlockIncomingPresence(bool on);

private:
    void update();
    void readDefault(std::function<void()> then);
    void activate(const std::string& name, const std::vector<Xmpp::Element>& rules);
    void decline();

    Xmpp::Stream& mStream;
    Xmpp::Subscription mPushes;
    std::vector<Xmpp::Element> mItems;
    std::vector<Xmpp::Element> mUsersRules;  ///< of his default list
    bool mIsInvisible = false;
    bool mBlocksIncoming = false;
    std::string mActive;  ///< ours that is active, or ""
    std::shared_ptr<int> mLife = std::make_shared<int>();
};

}  // namespace Orvane::XmppAccount
