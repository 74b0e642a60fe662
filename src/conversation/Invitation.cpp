/*
 * Turns the options of an outgoing call and the account's profile into headers of its INVITE:
 * identity, privacy, answer mode, the dialogs to replace or join, and the caller's extra headers.
 * The message is changed in place, so an exception part of the way leaves the headers written so
 * far.
 */
#include "Invitation.h"

#include "ConversationProfile.h"
#include "sip/message/SipHelpers.h"

namespace recon {
namespace {

// Without a Call-ID no header is written. The receiver compares to-tag with its own tag of the
// dialog, so localTag has to be the tag on the receiver's side.
void nameDialog(resip::SipMessage& invite, resip::HeaderTag<resip::CallIdValue> header,
                const resip::DialogId& dialog) {
    if (dialog.set.callId.empty()) return;
    resip::CallIdValue value(dialog.set.callId);
    if (!dialog.set.localTag.empty()) value.setParam("to-tag", dialog.set.localTag);
    if (!dialog.remoteTag.empty()) value.setParam("from-tag", dialog.remoteTag);
    invite.header(header) = value;
}

}  // namespace

void Invitation::addHeaders(resip::SipMessage& invite, const ConversationProfile& profile) const {
    if (profile.includePPreferredIdentity) {
        invite.header(resip::h_PPreferredIdentities).push_back(profile.getDefaultFrom());
    }
    // Suppressing the default does not suppress an explicit value. An anonymous call with an empty
    // value gets "id", or no header if the default is suppressed; with "header" set it gets
    // "header" either way.
    const bool wantsPrivacy =
        !profile.privacyHeaderValue.empty() || !profile.privacyDefaultSuppressed;
    if (options.anonymous && wantsPrivacy) {
        const auto& value = profile.privacyHeaderValue;
        Orvane::SipHelpers::setHeader(
            invite, "Privacy", value.empty() ? orv::string("id") : orv::string(value.c_str()));
    }
    if (options.answerMode != AnswerMode::None) {
        resip::TokenValue mode(options.answerMode == AnswerMode::Auto ? "Auto" : "Manual");
        if (options.answerModeRequired) mode.setFlag("require");
        invite.header(options.privilegedAnswerMode ? resip::h_PrivAnswerMode
                                                   : resip::h_AnswerMode) = mode;
    }
    nameDialog(invite, resip::h_Replaces, options.replaces);
    nameDialog(invite, resip::h_Join, options.join);
    for (const auto& [name, value] : options.extraHeaders) {
        Orvane::SipHelpers::setHeader(invite, name.c_str(), value.c_str());
    }
    if (!options.forceTarget.empty()) invite.setForceTarget(resip::Uri(options.forceTarget));
}

}  // namespace recon
