/*
 * Decides from the headers of an INVITE whether the phone itself may answer, or whether a person
 * has to. Both decisions read Priv-Answer-Mode before Answer-Mode and check what the caller asks
 * for against the switches of the account, and the automatic one falls back to Call-Info. Neither
 * changes the profile nor keeps anything between calls.
 */
#include "ConversationProfile.h"

#include <algorithm>

#include "sip/message/SipMessage.h"

namespace recon {
namespace {

using resip::SipMessage;

/// The header that asks for this mode; null when the caller does not.
const resip::TokenValue* findMode(const SipMessage& invite,
                                  resip::HeaderTag<resip::TokenValue> header,
                                  std::string_view mode) {
    if (!invite.isWellFormed(header)) return nullptr;
    const auto& value = invite.header(header);
    return value.value() == mode ? &value : nullptr;
}

/// "<uri>;answer-after=0". Some write it without the URI, or with blanks.
bool asksToAnswerAtOnce(const resip::UriValue& info) {
    // The name is in lower case because the text searched below has been lowered too. For example,
    // "; Answer-After = 0" leaves " = 0" as the rest; the blanks and the sign are skipped and the
    // '0' decides.
    constexpr std::string_view name = "answer-after";
    if (info.hasParam(name)) return info.param(name) == "0";
    const resip::Data text = resip::Data(info.text()).toLower();
    const auto begin = text.find(name);
    // A '<' means that the value does have a URI, and then the parameter check above has already
    // had its say.
    if (begin == resip::Data::npos || text.find("<") != resip::Data::npos) return false;
    const resip::Data rest = text.substr(begin + name.size());
    const auto value = rest.toString().find_first_not_of("= \t\r\n");
    return value != std::string::npos && rest[value] == '0';
}

}  // namespace

// The result keeps the caller's "require" even where the answer is not allowed, so that whoever
// asks can tell a wish from a condition. Without any request for it the result is {false, false}.
ConversationProfile::AnswerDecision ConversationProfile::allowsAutomaticAnswer(
    const SipMessage& invite) const {
    const auto decide = [this](bool isModeAllowed, bool isRequired) {
        return AnswerDecision{isModeAllowed && autoAnswerModeAllowed, isRequired};
    };
    if (const auto* mode = findMode(invite, resip::h_PrivAnswerMode, "Auto")) {
        return decide(privilegedAnswerModeAllowed, mode->hasParam("require"));
    }
    if (const auto* mode = findMode(invite, resip::h_AnswerMode, "Auto")) {
        return decide(answerModeAllowed, mode->hasParam("require"));
    }
    if (!invite.isWellFormed(resip::h_CallInfos)) return {};
    const auto& infos = invite.header(resip::h_CallInfos);
    const bool isAsked = std::any_of(infos.begin(), infos.end(), asksToAnswerAtOnce);
    // Call-Info has no way to insist, hence never required. It counts as the unprivileged mode and
    // needs both answerModeAllowed and autoAnswerModeAllowed.
    return decide(isAsked && answerModeAllowed, false);
}

ConversationProfile::AnswerDecision ConversationProfile::allowsManualAnswer(
    const SipMessage& invite) const {
    // An INVITE without either header asks for nothing special, so a person may answer whatever
    // the switches say.
    if (!invite.exists(resip::h_PrivAnswerMode) && !invite.exists(resip::h_AnswerMode)) {
        return {true, false};
    }
    if (const auto* mode = findMode(invite, resip::h_PrivAnswerMode, "Manual")) {
        return {privilegedAnswerModeAllowed && manualAnswerModeAllowed, mode->hasParam("require")};
    }
    if (const auto* mode = findMode(invite, resip::h_AnswerMode, "Manual")) {
        return {answerModeAllowed && manualAnswerModeAllowed, mode->hasParam("require")};
    }
    // A mode header is there but does not say "Manual", as with "Auto" alone: a person is not what
    // the caller asked for.
    return {};
}

}  // namespace recon
