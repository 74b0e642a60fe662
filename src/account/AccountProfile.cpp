/*
 * Translates the settings of an account into the profile that the SIP dialog layer works from, and
 * into the settings of its DNS resolver. `fillMasterProfile` empties the lists of the profile
 * first and then lets one helper after another add its share. The order matters in one place: the
 * default From must stand before the credentials, which fall back on its user and host.
 * `applyKeepAliveTimes` and `switchOffOutbound` change a part of a profile that is already filled.
 * An address that cannot be parsed leaves as a ParseException that names the setting.
 */
#include "AccountProfile.h"

#include "AccountTransports.h"
#include "base/LogSubsystem.h"
#include "net/DnsClient.h"

namespace Orvane {
namespace SipAccount {

using resip::Data;
using resip::MasterProfile;
using resip::NameAddr;
using resip::Uri;

namespace {

/// The account's own retry policy decides; the dialog layer shall not.
constexpr std::uint32_t kNoRetryOfItsOwn = 604'800;

/// Seconds. An interval of 0 would remove the binding, again and again.
constexpr std::uint32_t kUsualInterval = 3600;

bool hasSipScheme(std::string_view text) {
    // `substr` stops at the end of a shorter text, so "sip" or "" is compared as it is and does
    // not match.
    return resip::equalsNoCase(text.substr(0, 4), "sip:") ||
           resip::equalsNoCase(text.substr(0, 5), "sips:");
}

/// What the application gave as an address, with or without a scheme.
Uri parseAddress(std::string_view text, const char* setting) {
    try {
        // "example.org" is read as "sip:example.org", while "SIPS:example.org" is taken unchanged.
        return Uri(std::string_view(hasSipScheme(text) ? Data(text) : "sip:" + Data(text)));
    } catch (const resip::ParseException&) {
        // The parser does not know where its text came from, so the error is thrown again with the
        // name of the setting.
        throw resip::ParseException(Data(setting) + " is no SIP address: \"" + Data(text) + "\"");
    }
}

// The account's own address, as it goes into From. Without a domain it is "sip:unknown", so that a
// profile can be filled all the same.
NameAddr identityOf(const SipAccountSettings& settings) {
    const std::string_view domain =
        settings.domain.empty() ? std::string_view("unknown") : settings.domain.view();
    Uri uri = parseAddress(domain, "domain");
    // Without a username the URI keeps a user that the domain setting may have brought along.
    if (!settings.username.empty()) uri.setUser(settings.username.view());
    for (const auto& parameter : settings.additionalFromParameters) {
        if (!parameter.name.empty()) uri.setParam(parameter.name.view(), parameter.value.view());
    }
    NameAddr identity(uri);
    identity.setDisplayName(settings.displayName.view());
    return identity;
}

void setOutboundProxy(MasterProfile& profile, const SipAccountSettings& settings) {
    // Comes before the early return, or a proxy of earlier settings would stay in force.
    profile.unsetOutboundProxy();
    // With a registrar but no proxy, the domain itself serves as the proxy. With neither, requests
    // find their own way.
    if (settings.outboundProxy.empty() && !settings.useRegistrar) return;
    Uri proxy = settings.outboundProxy.empty()
                    ? parseAddress(settings.domain.view(), "domain")
                    : parseAddress(settings.outboundProxy.view(), "outboundProxy");
    const auto type = toTransportType(settings.sipTransportType);
    // A definite transport in the settings overrides one written in the proxy's address. UNKNOWN
    // leaves that address as it was given.
    if (type != resip::TransportType::UNKNOWN) {
        proxy.setParam("transport", transportParameter(type));
    }
    profile.setOutboundProxy(proxy);
}

void setInstance(MasterProfile& profile, const SipAccountSettings& settings,
                 const Data& instanceId) {
    const bool isNamed = !instanceId.empty();
    // Missing only matters when some setting needs the id. The account then goes on without
    // outbound and GRUU instead of failing.
    if (!isNamed && (settings.useOutbound || settings.useGruu || settings.useInstanceId)) {
        LOG_AT(Err, LogSubsystem::SIP_ACCOUNT,
               (settings.useOutbound || settings.useGruu ? "Tried to use outbound, but " : "")
                   << "instanceId is not available");
    }
    const bool outbound = isNamed && settings.useOutbound;
    profile.setClientOutboundEnabled(outbound);
    // Outbound numbers its flows from 1. This account keeps one, and 0 stands for none.
    profile.setRegId(outbound ? 1 : 0);
    if (outbound) {
        profile.addSupportedOptionTag("outbound");
        profile.addSupportedOptionTag("path");
    }
    profile.setGruuEnabled(isNamed && settings.useGruu);
    if (profile.getGruuEnabled()) profile.addSupportedOptionTag("gruu");
    const bool shown = outbound || profile.getGruuEnabled() || settings.useInstanceId;
    // The id is shown only if outbound, GRUU or the setting itself wants it: "1234" becomes
    // "<urn:uuid:1234>". Otherwise it is emptied, so that none is left from before.
    profile.setInstanceId(isNamed && shown ? "<urn:uuid:" + instanceId + ">" : Data());
}

void setCredentials(MasterProfile& profile, const SipAccountSettings& settings) {
    const Uri& identity = profile.getDefaultFrom().uri();
    const Data user =
        settings.auth_username.empty() ? identity.user() : Data(settings.auth_username.view());
    const Data realm =
        settings.auth_realm.empty() ? Data(identity.host()) : Data(settings.auth_realm.view());
    // Otherwise the password for a former realm would stay beside the new one.
    profile.clearDigestCredentials();
    profile.setDigestCredential(realm, user, settings.password.view());
    if (settings.useImsAuthHeader) {
        profile.setImsAuthHeader(user, realm);
    } else {
        // The empty pair replaces names that earlier settings may have put there.
        profile.setImsAuthHeader({}, {});
    }
}

void setSessionTimer(MasterProfile& profile, const SipAccountSettings& settings) {
    profile.setDefaultSessionTime(settings.sessionTimeSeconds);
    switch (settings.sessionTimerMode) {
        // Inactive and Optional pass the same mode to the profile. What sets them apart is the
        // "timer" tag, which only Optional announces.
        case SipAccountSessionTimerMode_Inactive:
            profile.setDefaultSessionTimerMode(1);
            break;
        case SipAccountSessionTimerMode_Optional:
            profile.setDefaultSessionTimerMode(1);
            profile.addSupportedOptionTag("timer", resip::INVITE);
            break;
        case SipAccountSessionTimerMode_Required:
        case SipAccountSessionTimerMode_Always:
            profile.setDefaultSessionTimerMode(0);
            profile.addSupportedOptionTag("timer", resip::INVITE);
            break;
    }
}

/// `"a,b"` becomes `"a,b,answermode"`.
std::string withAnswerMode(std::string_view extensions) {
    // The quotes come off so that the new entry lands inside them, and go on again at the end.
    if (extensions.starts_with('"')) extensions.remove_prefix(1);
    if (extensions.ends_with('"')) extensions.remove_suffix(1);
    // An empty list, or one that holds just "answermode", gives "answermode" once, with no comma
    // and no repetition.
    const bool isAlone = extensions.empty() || extensions == "answermode";
    return '"' + (isAlone ? "" : std::string(extensions) + ",") + "answermode\"";
}

NameAddr capabilitiesOf(const SipAccountSettings& settings) {
    NameAddr capabilities;
    if (settings.answerModeSupported) {
        // Set before the loop, so that it is there even if the capabilities have no "extensions".
        // If they do, the loop writes that value again with the answer mode added.
        capabilities.setParam("extensions", withAnswerMode(""));
    }
    for (const auto& [name, value] : settings.capabilities) {
        if (name.empty()) continue;
        if (settings.answerModeSupported && name == "extensions") {
            capabilities.setParam(name.view(), withAnswerMode(value.view()));
        } else if (value.empty()) {
            // A capability without a value is written as a bare name, not as a name with an empty
            // value.
            capabilities.setFlag(name.view());
        } else {
            capabilities.setParam(name.view(), value.view());
        }
    }
    return capabilities;
}

}  // namespace

void fillMasterProfile(MasterProfile& profile, const SipAccountSettings& settings,
                       const Data& instanceId, const Data& rinstance) {
    // The helpers below only add to these lists. Without the clearing, a second call would keep
    // tags and methods that the new settings no longer want.
    profile.clearSupportedOptionTags();
    profile.clearSupportedMethods();
    // The account itself answers these: servers ask whether it is still there.
    profile.addSupportedMethod(resip::OPTIONS);
    profile.addSupportedMethod(resip::NOTIFY);
    profile.clearAllowedEvents();
    profile.addAllowedEvent("talk");
    profile.addAllowedEvent("hold");
    profile.addSupportedOptionTag("replaces", resip::INVITE);
    if (settings.answerModeSupported) profile.addSupportedOptionTag("answermode");

    profile.setDefaultFrom(identityOf(settings));
    setCredentials(profile, settings);
    setOutboundProxy(profile, settings);
    profile.setForceOutboundProxyOnAllRequestsEnabled(settings.alwaysRouteViaOutboundProxy);
    setInstance(profile, settings, instanceId);
    setSessionTimer(profile, settings);
    applyKeepAliveTimes(profile, settings);

    profile.setDefaultRegistrationTime(settings.registrationIntervalSeconds
                                           ? settings.registrationIntervalSeconds
                                           : kUsualInterval);
    profile.setDefaultRegistrationRetryTime(kNoRetryOfItsOwn);
    // The header is not lost by this: `AccountRegistration::waitAfterAnswer` reads Retry-After and
    // sets the pause by it.
    profile.setIgnoreRegistrationRetryAfter(true);
    profile.setRportEnabled(settings.useRport);
    profile.setRinstanceEnabled(settings.useRinstance);
    if (settings.useRinstance) profile.setFixedRinstance(rinstance);
    profile.setUserAgent(settings.userAgent.view());
    profile.setUserAgentCapabilities(capabilitiesOf(settings));

    profile.setIgnoreInviteWhileShuttingDown(true);
    profile.setMethodParamInReferToEnabled(settings.useMethodParamInReferTo);
    profile.setPrivacyHeaderOnlyForAnonymous(settings.usePrivacyHeaderOnlyForAnonymous);
    // The setting counts seconds and the profile milliseconds: 2 becomes 2000.
    profile.setMinInvite200RetransmitInterval(1000 * settings.minInvite200RetransmitIntervalSec);
    profile.setAddCryptoKeyPadding(settings.addCryptoKeyPadding);
}

void applyKeepAliveTimes(MasterProfile& profile, const SipAccountSettings& settings) {
    profile.setKeepAliveTimeForDatagram(settings.udpKeepAliveTime);
    profile.setKeepAliveTimeForStream(settings.tcpKeepAliveTime);
}

void switchOffOutbound(MasterProfile& profile, const SipAccountSettings& settings) {
    // Undoes what `setInstance` did for outbound. The instance id stays if GRUU or the setting
    // still needs it.
    profile.setClientOutboundEnabled(false);
    profile.setRegId(0);
    profile.removeSupportedOptionTag("path");
    profile.removeSupportedOptionTag("outbound");
    if (!settings.useInstanceId && !profile.getGruuEnabled()) profile.setInstanceId({});
}

resip::DnsStub::DnsSettings dnsSettingsOf(const SipAccountSettings& settings) {
    auto dns = Utils::dnsSettingsOf(settings.nameServers, settings.additionalNameServers);
    // Only an account bound to IPv4 goes without IPv6. The automatic choices keep it.
    dns.enableIpv6 = settings.ipVersion != IpVersion_V4;
    dns.defaultSipPort = settings.defaultSipPort;
    dns.defaultSipsPort = settings.defaultSipsPort;
    return dns;
}

}  // namespace SipAccount
}  // namespace Orvane
