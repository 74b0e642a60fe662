#pragma once

#include <algorithm>
#include <memory>
#include <optional>

#include "AppDialogSet.h"
#include "Usage.h"
#include "sip/message/SipMessage.h"

namespace resip {

/// One dialog (RFC 3261 12): who talks to whom, over which route, with which numbers.
class Dialog {
public:
    /// From the message that made it: a response to our request, or a peer's request.
    Dialog(DialogSet& set, const SipMessage& message, std::unique_ptr<AppDialog> app);

    const DialogId& id() const noexcept { return mId; }
    DialogSet& set() const noexcept { return mSet; }
    AppDialog& app() const noexcept { return *mApp; }

    /// A request inside the dialog, ready to be changed and sent. ACK and CANCEL keep the number
    /// of their INVITE: set it.
    std::shared_ptr<SipMessage> makeRequest(MethodTypes method);
    /// A response with our Contact.
    std::shared_ptr<SipMessage> makeResponse(const SipMessage& request, int statusCode) const;

    /// Takes the remote target out of a message: RFC 3261 12.2.1.2.
    void refreshTarget(const SipMessage& message);
    /// Whether the peer has another address now than we know.
    bool hasMoved(const SipMessage& request) const;
    /// Of a 2xx: provisional responses need not name every proxy (RFC 3261 13.2.2.4).
    void takeRoute(const SipMessage& response);
    /// False for a request that is older than one we have seen, unless it ends the call.
    bool acceptSequence(const SipMessage& request);

    /// For a request that was made before others went out.
    std::uint32_t nextSequence() { return ++mLocalSequence; }
    bool hasSentAfter(const SipMessage& request) const {
        return request.header(h_CSeq).sequence() < mLocalSequence;
    }
    /// A request was repeated under this number.
    void useSequence(std::uint32_t sequence) {
        mLocalSequence = std::max(mLocalSequence, sequence);
    }

    const NameAddr& localContact() const noexcept { return mLocalContact; }
    void setLocalContact(const NameAddr& contact) { mLocalContact = contact; }
    const Uri& remoteTarget() const noexcept { return mRemoteTarget; }
    void setRemoteHost(const Data& host) { mRemoteTarget.setHost(host); }
    const NameAddr& remoteNameAddr() const noexcept { return mRemote; }

private:
    bool isPeerBehindNat() const;

    DialogSet& mSet;
    DialogId mId;
    NameAddr mLocal;
    NameAddr mRemote;
    NameAddr mLocalContact;
    Uri mRemoteTarget;
    /// Of the message that made it. Later ones may be anybody's, and a digest might go there.
    Tuple mOrigin;
    std::uint64_t mFlow;                         ///< over which that message came
    std::optional<GenericIPAddress> mReachedAt;  ///< ours, as the caller knows it
    ParserContainer<NameAddr> mRoute;
    std::uint32_t mLocalSequence = 0;
    std::optional<std::uint32_t> mRemoteSequence;
    const std::unique_ptr<AppDialog> mApp;  ///< goes first: its destructor may ask for the rest
};

}  // namespace resip
