#include "ConversationProfile.h"

#include "sip/message/SipMessage.h"

namespace recon {

ConversationProfile::AnswerDecision ConversationProfile::allowsAutomaticAnswer(
    const resip::SipMessage&) const {
    return {};
}

ConversationProfile::AnswerDecision ConversationProfile::allowsManualAnswer(
    const resip::SipMessage&) const {
    return {true, false};
}

}  // namespace recon
