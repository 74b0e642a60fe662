#include "CertificateDecision.h"

#include <orvane/XmppAccountHandler.h>

#include <algorithm>

#include "base/LogSubsystem.h"
#include "security/BaseSecurity.h"
#include "security/ChainCheck.h"

namespace Orvane::XmppAccount {
namespace {

namespace Check = resip::ChainCheck;

enum Status { NotTrusted = 1, Expired = 8, NotYetValid = 16, OtherHost = 32, NotRequiredKey = 128 };

int statusOf(unsigned failures) {
    int status = 0;
    if (failures & Check::Expired) status |= Expired;
    if (failures & Check::NotYetValid) status |= NotYetValid;
    if (failures & Check::OtherHost) status |= OtherHost;
    if (failures & (Check::NotTrusted | Check::Other)) status |= NotTrusted;
    return status;
}

bool contains(const orv::vector<orv::string>& list, const resip::Data& text) {
    return std::any_of(list.begin(), list.end(),
                       [&](const orv::string& one) { return one.view() == text; });
}

}  // namespace

bool acceptsCertificate(const XmppAccountSettings& settings, const resip::TlsConnectionInfo& info,
                        XmppTLSConnectionInfo& shown) {
    const int status = statusOf(info.failures);
    shown = {};
    shown.issuer = info.issuer;
    shown.server = info.server;
    for (const resip::Data& name : info.peerNames) shown.peerNames.push_back(name);
    shown.protocol = info.protocol;
    shown.cipher = info.cipher;
    shown.publicKey = info.publicKey;

    const bool isOtherName =
        status == OtherHost &&
        std::any_of(info.peerNames.begin(), info.peerNames.end(), [&](const resip::Data& name) {
            return contains(settings.additionalCertPeerNames, name);
        });
    const bool isExcused =
        status && (isOtherName || contains(settings.acceptedCertPublicKeys, info.publicKey));
    shown.certificateStatus = isExcused ? 0 : status;
    bool accepted = !shown.certificateStatus || settings.ignoreCertVerification;

    if (!settings.requiredCertPublicKeys.empty()) {
        if (!contains(settings.requiredCertPublicKeys, info.publicKey)) {
            shown.certificateStatus |= NotRequiredKey;
            accepted = false;
        } else if (status && !(status & OtherHost)) {
            // The right key does not make an invalid certificate good.
            shown.certificateStatus = status;
            accepted = false;
        }
    }
    LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
           "TLS certificate of " << info.server << (accepted ? " accepted" : " refused")
                                 << ", status=" << status
                                 << " effectiveStatus=" << shown.certificateStatus
                                 << " ignore=" << settings.ignoreCertVerification);
    return accepted;
}

}  // namespace Orvane::XmppAccount
