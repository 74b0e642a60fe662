#include "CallProfile.h"

#include <orvane/IpHelpers.h>
#include <orvane/SipAccountSettings.h>

#include <algorithm>

#include "base/LogSubsystem.h"
#include "conversation/ConversationProfile.h"

namespace Orvane {
namespace SipConversation {
namespace {

using recon::ConversationProfile;

constexpr int kStunPort = 3478;

/// Only the way there matters: nothing is sent to them.
constexpr const char* kSomewhereV4 = "8.8.8.8";
constexpr const char* kSomewhereV6 = "2001:4860:4860::8888";

bool isAddress(const orv::string& text) {
    return !text.empty() && text != "0.0.0.0" && text != "::";
}

/// Where media come in and go out: on the way to the server, or else to the rest of the world.
resip::Data localAddress(const SipAccount::Account& account) {
    const orv::string& given = account.getSettings().sourceAddress;
    if (isAddress(given)) return given.view();
    const auto towards = [](const char* destination) {
        const orv::string local = IpHelpers::getPreferredLocalIpAddress(destination);
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "getPreferredLocalIpAddress (using " << destination << ") - " << local);
        return local;
    };
    orv::string found;
    if (!account.server().isAnyAddress()) {
        found = towards(account.server().addressText().c_str());
    }
    const bool prefersV6 = account.nat64Prefix().has_value();
    if (!isAddress(found)) found = towards(prefersV6 ? kSomewhereV6 : kSomewhereV4);
    if (!isAddress(found)) found = towards(prefersV6 ? kSomewhereV4 : kSomewhereV6);
    if (!isAddress(found)) {
        found = IpHelpers::getPreferredLocalIpAddress();
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "srcIp updated to preferred local ip address as it was not initialized: " << found);
    }
    if (!isAddress(found)) {
        found = "127.0.0.1";
        LOG_AT(Debug, LogSubsystem::SIP_CALL,
               "srcIp updated to localhost as it is currently not initialized: " << found);
    }
    return found.view();
}

/// Servers that have IPv6 themselves, and peers behind them, take our own address.
bool isBehindNat64(const SipAccount::Account& account) {
    const auto prefix = account.nat64Prefix();
    return prefix && prefix->matches(account.server());
}

ConversationProfile::NatTraversal traversalFor(NatTraversalMode mode, bool hasServer) {
    switch (mode) {
        case NatTraversalMode_Auto:
            return hasServer ? ConversationProfile::NatTraversalIce
                             : ConversationProfile::NatTraversalNone;
        case NatTraversalMode_STUN:
            return ConversationProfile::NatTraversalStunBinding;
        case NatTraversalMode_TURN:  // without a relay there is nothing but the direct way
            return hasServer ? ConversationProfile::NatTraversalTurnUdp
                             : ConversationProfile::NatTraversalNone;
        case NatTraversalMode_ICE:
            return ConversationProfile::NatTraversalIce;
        default:
            return ConversationProfile::NatTraversalNone;
    }
}

StunClient::Server natServer(const CallProfileSources& sources) {
    const SipConversationSettings& settings = sources.settings;
    if (settings.natTraversalMode == NatTraversalMode_None ||
        settings.natTraversalServerSource == NatTraversalServerSource_None) {
        return {};
    }
    const bool byDns = settings.natTraversalServerSource == NatTraversalServerSource_SRV;
    if (byDns && !sources.stunServer.host.empty()) return sources.stunServer;
    return parseNatServer(settings.natTraversalServer.view());
}

/// It is one line of every description.
resip::Data toSessionName(const orv::string& wanted) {
    std::string name(wanted.empty() ? " " : wanted.view());
    std::replace_if(
        name.begin(), name.end(), [](unsigned char c) { return c < ' '; }, ' ');
    return name;
}

void fillAnswerModes(ConversationProfile& profile, const AnswerModeSettings& mode) {
    profile.answerModeAllowed = mode.allowAuto || mode.allowManual;
    profile.privilegedAnswerModeAllowed = profile.answerModeAllowed && mode.allowPrivileged;
    profile.manualAnswerModeAllowed = mode.allowManual;
    profile.autoAnswerModeAllowed = mode.allowAuto;
    profile.answerModeChallenge = mode.challenge;
    profile.outgoingAnswerModeEnabled = mode.mode != AnswerMode_Disabled;
    profile.outgoingAnswerModeManual = mode.mode == AnswerMode_Manual;
    profile.outgoingAnswerModePrivileged = mode.privileged;
    profile.outgoingAnswerModeRequired = mode.required;
}

}  // namespace

StunClient::Server parseNatServer(std::string_view text) {
    StunClient::Server server{text, kStunPort};
    const std::size_t bracket = text.rfind(']');
    const std::size_t colon = text.rfind(':');
    const bool isBareV6 = bracket == text.npos && std::count(text.begin(), text.end(), ':') > 1;
    const bool hasPort =
        colon != text.npos && !isBareV6 && (bracket == text.npos || bracket < colon);
    if (hasPort) {
        if (colon + 1 < text.size()) server.port = resip::Data(text.substr(colon + 1)).toInt();
        text = text.substr(0, colon);
    }
    if (bracket != text.npos && !text.empty()) text = text.substr(1, text.rfind(']') - 1);
    server.host = text;
    const bool isPort = server.port > 0 && server.port <= 65535;
    return isPort && !server.host.empty() ? server : StunClient::Server{};
}

void fillCallProfile(ConversationProfile& profile, const SipAccount::Account& account,
                     const CallProfileSources& sources) {
    const SipConversationSettings& settings = sources.settings;
    const SipAccount::SipAccountSettings& accountSettings = account.getSettings();

    profile.localInterfaceOverride = localAddress(account);
    profile.peersAreDirect = account.hasDirectPeers() && !isAddress(accountSettings.sourceAddress);
    profile.sessionAddress = isBehindNat64(account) ? sources.overrideSourceIp : resip::Data();

    profile.sessionName = toSessionName(settings.sessionName);
    profile.includeAttribsForStaticPLs = settings.includeAttribsForStaticPLs;
    profile.rfc2543HoldMode = settings.holdMode == HoldMode_RFC2543;
    profile.offerTelephoneEvent = sources.offersTelephoneEvents;
    profile.videoCapabilitiesEnabled = true;
    profile.videoNackEnabled = sources.videoNackEnabled;

    const StunClient::Server server = natServer(sources);
    profile.natTraversalMode = traversalFor(settings.natTraversalMode, !server.host.empty());
    // Where there is none now, calls that go on keep theirs.
    if (server.host.empty()) {
        profile.natTraversalServer = std::make_shared<ConversationProfile::NatTraversalServer>();
    }
    *profile.natTraversalServer = {
        .hostname = server.host,
        .port = static_cast<std::uint16_t>(server.port),
        .allowsTurn = settings.natTraversalServerType != NatTraversalServerType_StunOnly,
        .username = settings.turnUsername.view(),
        .password = settings.turnPassword.view()};

    profile.dtlsSrtpEnabled = sources.dtlsSrtpEnabled;
    profile.dtlsTlsVersion = static_cast<int>(accountSettings.sslVersion);
    profile.dtlsCipherSuites = accountSettings.cipherSuite.view();

    profile.includePPreferredIdentity = settings.includePPreferredIdentity;
    profile.includePAssertedIdentity = settings.includePAssertedIdentity;
    fillAnswerModes(profile, settings.answerMode);
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "ReconConversationManagerImpl::updateConversationProfile(): NAT Traversal Mode: "
               << settings.natTraversalMode << ", natTraversalServerAddr: " << server.host
               << ", natTraversalServerPort: " << server.port << ", Found srcIp: "
               << profile.localInterfaceOverride << ", account: " << account.handle());
}

}  // namespace SipConversation
}  // namespace Orvane
