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

void logDecision(const XmppAccountSettings& settings, int status, int effectiveStatus,
                 bool accepted) {
    if (!accepted) {
        LOG_AT(Err, LogSubsystem::XMPP_ACCOUNT,
               "TLS certificate validation failed - status: "
                   << status << ", passedPinnedCertCheck: " << !(effectiveStatus & NotRequiredKey)
                   << ". Gloox will now abort the connection.");
    } else if (settings.ignoreCertVerification) {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "TLS certificate validation passed via ignoreCertVerification setting; continuing "
               "with XMPP connection");
    } else {
        LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
               "TLS certificate validation passed; continuing with XMPP connection");
    }
    LOG_AT(
        Info, LogSubsystem::XMPP_ACCOUNT,
        "[XMPP TLS FINAL] retVal=" << accepted << " effectiveStatus=" << effectiveStatus
                                   << " ignore=" << settings.ignoreCertVerification
                                   << " acceptedKeys=" << settings.acceptedCertPublicKeys.size()
                                   << " requiredKeys=" << settings.requiredCertPublicKeys.size());
}

}  // namespace

bool acceptsCertificate(const XmppAccountSettings& settings, const resip::TlsConnectionInfo& info,
                        XmppTLSConnectionInfo& shown) {
    const int status = statusOf(info.failures);
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
           "[XMPP TLS] onTLSConnect: status="
               << status << " pubKeyMatchRequired=" << !settings.requiredCertPublicKeys.empty()
               << " ignoreCertVerification=" << settings.ignoreCertVerification);
    LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT, "TLS info - version: " << info.protocol);
    shown = {};
    shown.issuer = info.issuer;
    shown.server = info.server;
    for (const resip::Data& name : info.peerNames) shown.peerNames.push_back(name);
    shown.protocol = info.protocol;
    shown.cipher = info.cipher;
    shown.compression = info.compression;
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
            LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
                   "[XMPP TLS] rejecting due to requiredCertPublicKeys mismatch; peer public key "
                   "not in required list");
            shown.certificateStatus |= NotRequiredKey;
            accepted = false;
        } else if (status && !(status & OtherHost)) {
            LOG_AT(Debug, LogSubsystem::XMPP_ACCOUNT,
                   "[XMPP TLS] requiredCertPublicKeys matched but certificate invalid; rejecting. "
                   "status="
                       << status);
            // The right key does not make an invalid certificate good.
            shown.certificateStatus = status;
            accepted = false;
        }
    }
    logDecision(settings, status, shown.certificateStatus, accepted);
    return accepted;
}

}  // namespace Orvane::XmppAccount
