#pragma once

#include <memory>

#include "CallMediaSettings.h"
#include "sip/dialog/Handles.h"
#include "sip/message/NameAddr.h"
#include "sip/message/SipMessage.h"

namespace recon {

class ConversationProfile;

/// Whom an outgoing call goes to, and how.
struct Invitation {
    resip::NameAddr target;
    OutgoingCallOptions options;
    /// The REFER that asks for the call, in place of a target; null: none does.
    std::shared_ptr<const resip::SipMessage> refer;
    /// Where its sender hears how it goes; invalid: he does not want to.
    resip::ServerSubscriptionHandle progress;

    /// Writes into the INVITE what the options and the profile ask for. Throws a ParseException for
    /// a header or a URI that is none.
    void addHeaders(resip::SipMessage& invite, const ConversationProfile& profile) const;
};

}  // namespace recon
