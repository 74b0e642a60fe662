#pragma once

#include <functional>
#include <string>
#include <vector>

#include "xmpp/stream/Stream.h"

namespace Orvane::XmppAccount {

/// Makes an account invisible, or deaf to the presence of others, with lists that the server obeys
/// (XEP-0016). Of one stream.
///
/// The user's own lists are never written. While one of ours is active his default list does not
/// count, so ours repeat its rules, behind their own: his last "allow" would undo them.
class XmppPrivacyImpl {
public:
    /// `onError` hears when the server refuses.
    XmppPrivacyImpl(Xmpp::Stream& stream, std::function<void(const std::string&)> onError);

    /// An `item` of XEP-0016 without `order`, which our lists begin with. A second one that is the
    /// same changes nothing.
    void addPrivacyItem(Xmpp::Element item);

    /// Goes offline for everybody at once, and stays so if the server refuses. Contacts who have
    /// not seen us yet hear no goodbye, which would tell them that we have come; rooms do. To be
    /// seen again, end it and publish a presence.
    void goInvisible(bool wasSeen);
    void endInvisibility();
    bool isInvisible() const { return mIsInvisible; }
    void setBlockIncomingPresence(bool on);

private:
    void sayGoodbye();
    void update();
    void withUsersRules(std::function<void(const std::vector<Xmpp::Element>&)> then);
    std::vector<Xmpp::Element> rules(const std::vector<Xmpp::Element>& usersRules) const;
    void activate(const std::string& name, std::vector<Xmpp::Element> rules);
    void ask(const char* type, Xmpp::Element payload,
             std::function<void(const Xmpp::Element&)> onAnswer);

    Xmpp::Stream& mStream;
    const std::function<void(const std::string&)> mOnError;
    Xmpp::Subscription mPushes;
    std::vector<Xmpp::Element> mItems;
    bool mIsInvisible = false;
    bool mOwesGoodbye = false;  ///< to the rooms, once the list keeps it from contacts
    bool mBlocksIncoming = false;
    std::string mActive;           ///< which of ours the server was told to obey; "" for none
    std::shared_ptr<int> mLatest;  ///< the change that is under way; an older one ends where it is
};

}  // namespace Orvane::XmppAccount
