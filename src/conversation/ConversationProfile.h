#pragma once

#include <orvane/SslCipherOptions.h>

#include "CallMediaSettings.h"
#include "sip/dialog/Profile.h"

namespace recon {

/// The settings of an account for its calls, over its settings for the dialog layer. Each
/// conversation has a copy of its own, so that a change acts on later ones.
class ConversationProfile final : public resip::UserProfile {
public:
    using UserProfile::UserProfile;
    std::shared_ptr<resip::UserProfile> clone() const override {
        return std::make_shared<ConversationProfile>(*this);
    }

    ConversationProfileHandle handle = 0;  ///< set by the manager that keeps it

    // ---- What our descriptions say

    resip::Data sessionName = " ";
    bool audioCapabilitiesEnabled = true;
    bool videoCapabilitiesEnabled = false;
    bool offerTelephoneEvent = true;
    bool includeAttribsForStaticPLs = false;  ///< a=rtpmap also for codecs that everybody knows
    bool videoNackEnabled = true;
    std::uint32_t maxVideoBandwidth = 0;  ///< bit/s; 0: none is named
    bool rfc2543HoldMode = false;         ///< hold by the address 0.0.0.0

    // ---- Where media go in and out

    /// The address to bind.
    resip::Data localInterfaceOverride;
    /// What descriptions name in its place, as long as nothing outside has told another address.
    /// Empty: the address itself.
    resip::Data sessionAddress;
    /// No server is between us and the peers: each is reached on a way of his own.
    bool peersAreDirect = false;
    /// In place of both, where they do not lead to this peer. Empty: not needed.
    resip::Data addressToPeer;
    const resip::Data& mediaAddress() const {
        return addressToPeer.empty() ? localInterfaceOverride : addressToPeer;
    }
    const resip::Data& shownAddress() const {
        return addressToPeer.empty() ? sessionAddress : addressToPeer;
    }

    enum NatTraversal {
        NatTraversalNone,
        NatTraversalStunBinding,
        NatTraversalTurnUdp,
        NatTraversalTurnTcp,
        NatTraversalTurnTls,
        NatTraversalIce,
    };
    NatTraversal natTraversalMode = NatTraversalNone;
    struct NatTraversalServer {
        resip::Data hostname;  ///< empty: no server
        std::uint16_t port = 0;
        bool allowsTurn = true;
        resip::Data username;
        resip::Data password;
    };
    /// The copies share it: credentials may run out before a call does, and its next media need the
    /// latest.
    std::shared_ptr<NatTraversalServer> natTraversalServer = std::make_shared<NatTraversalServer>();

    // ---- DTLS-SRTP

    bool dtlsSrtpEnabled = true;
    int dtlsTlsVersion = 1000;  ///< a SecurityTypes::SSLType
    resip::Data dtlsCipherSuites;
    resip::Data dtlsDhParameters;

    // ---- Who we are

    bool includePPreferredIdentity = false;
    bool includePAssertedIdentity = false;
    /// Of anonymous calls; empty: "id", unless that is suppressed.
    resip::Data privacyHeaderValue;
    bool privacyDefaultSuppressed = false;

    // ---- Who answers, a person or the phone (RFC 5373)

    bool answerModeAllowed = false;
    bool privilegedAnswerModeAllowed = false;
    bool manualAnswerModeAllowed = false;
    bool autoAnswerModeAllowed = false;
    /// Only the account's own server may ask for an automatic answer.
    bool answerModeChallenge = false;

    bool outgoingAnswerModeEnabled = false;
    bool outgoingAnswerModePrivileged = false;
    bool outgoingAnswerModeManual = false;
    bool outgoingAnswerModeRequired = false;

    struct AnswerDecision {
        bool allowed = false;
        bool required = false;  ///< the caller wants this, or no call
    };
    /// Whether an INVITE that asks for it is answered by the phone itself.
    AnswerDecision allowsAutomaticAnswer(const resip::SipMessage& invite) const;
    /// Whether an INVITE may ask that a person answers.
    AnswerDecision allowsManualAnswer(const resip::SipMessage& invite) const;
};

}  // namespace recon
