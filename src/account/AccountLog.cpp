#include "AccountLog.h"

#include <iomanip>

#include "SipAccountHandlerInternal.h"
#include "sip/dialog/Profile.h"

namespace Orvane {
namespace SipAccount {

namespace {

/// Writes a label, a colon and a value, with the colons below each other.
class Lines {
public:
    Lines(std::ostream& out, int width) : mOut(out), mWidth(width) {}

    template <typename Value>
    void operator()(const char* label, const Value& value) {
        mOut << '\n' << std::setw(mWidth) << label << ": " << value;
    }
    template <typename List, typename Write>
    void list(const char* label, const List& values, Write write) {
        (*this)(label, "");
        const char* separator = "";
        for (const auto& value : values) {
            mOut << std::exchange(separator, ", ");
            write(mOut, value);
        }
    }
    template <typename List>
    void list(const char* label, const List& values) {
        list(label, values, [](std::ostream& out, const auto& value) { out << value; });
    }

private:
    std::ostream& mOut;
    const int mWidth;
};

template <std::size_t count>
const char* nameOf(int value, const char* const (&names)[count], const char* otherwise) {
    return value >= 0 && value < static_cast<int>(count) ? names[value] : otherwise;
}

/// Without its URL, token and session, which let others use it.
std::string textOf(const TunnelConfig& tunnel) {
    if (!tunnel.useTunnel) return "disabled";
    std::ostringstream out;
    out << "enabled, "
        << nameOf(tunnel.tunnelType, {"tscf", "marvoltTunnel"}, "unknown tunnel type") << ", "
        << nameOf(tunnel.transportType, {"Auto", "UDP", "TCP", "TLS", "DTLS"}, "Unknown")
        << ", mediaTransportType("
        << nameOf(tunnel.mediaTransportType,
                  {"Default", "DatagramPreferred", "DatagramOnly", "StreamPreferred", "StreamOnly"},
                  "Default")
        << "), " << tunnel.server << ", redundancyFactor(" << tunnel.redundancyFactor << ")";
    if (tunnel.doLoadBalancing) out << ", doLoadBalancing";
    if (tunnel.ignoreCertVerification) out << ", ignoreCertVerification";
    if (tunnel.disableNagleAlgorithm) out << ", disableNagleAlgorithm";
    return out.str();
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const InLines<SipAccountSettings>& settings) {
    const SipAccountSettings& s = settings.subject;
    Lines line(out, 35);
    line("alwaysRouteViaOutboundProxy", s.alwaysRouteViaOutboundProxy);
    line("auth_realm", s.auth_realm);
    line("auth_username", s.auth_username);
    line("displayName", s.displayName);
    line("domain", s.domain);
    line("enableRegeventDeregistration", s.enableRegeventDeregistration);
    line("excludeEncryptedTransports", s.excludeEncryptedTransports);
    line("ignoreCertVerification", s.ignoreCertVerification);
    line("ipVersion", s.ipVersion);
    line("enableNat64Support", s.enableNat64Support);
    line("sslVersion", s.sslVersion);
    line("cipherSuite", s.cipherSuite);
    line("maxSipPort", s.maxSipPort);
    line("minimumRegistrationIntervalSeconds", s.minimumRegistrationIntervalSeconds);
    line("maximumRegistrationIntervalSeconds", s.maximumRegistrationIntervalSeconds);
    line("minSipPort", s.minSipPort);
    line("defaultSipPort", s.defaultSipPort);
    line("defaultSipsPort", s.defaultSipsPort);
    line("enableDNSResetOnRegistrationRefresh", s.enableDNSResetOnRegistrationRefresh);
    line("enableAuthResetUponDNSReset", s.enableAuthResetUponDNSReset);
    line.list("nameServers", s.nameServers);
    line("otherNonEscapedCharsInUri", s.otherNonEscapedCharsInUri);
    line("outboundProxy", s.outboundProxy);
    line("registrationIntervalSeconds", s.registrationIntervalSeconds);
    line.list("reRegisterOnResponseTypes", s.reRegisterOnResponseTypes,
              [](std::ostream& to, const SipResponseType& type) {
                  to << type.method << "/" << type.responseCode;
              });
    line("sessionTimerMode", s.sessionTimerMode);
    line("sessionTimeSeconds", s.sessionTimeSeconds);
    line("sipQosSettings", s.sipQosSettings);
    line("sipTransportType", s.sipTransportType);
    line("stunServer", s.stunServer);
    line("stunServerSource", s.stunServerSource);
    line("tcpKeepAliveTime", s.tcpKeepAliveTime);
    line("tunnelConfig", textOf(s.tunnelConfig));
    line("udpKeepAliveTime", s.udpKeepAliveTime);
    line("useGruu", s.useGruu);
    line("useImsAuthHeader", s.useImsAuthHeader);
    line("useMethodParamInReferTo", s.useMethodParamInReferTo);
    line("useInstanceId", s.useInstanceId);
    line("answerModeSupported", s.answerModeSupported);
    line("useOutbound", s.useOutbound);
    line("userAgent", s.userAgent);
    line("useRegistrar", s.useRegistrar);
    line("username", s.username);
    line("useRport", s.useRport);
    line("XCAPRoot", s.XCAPRoot);
    line("useRinstance", s.useRinstance);
    line("transportHoldover", s.transportHoldover);
    line("overrideMsecsTimerF", s.overrideMsecsTimerF);
    line("preferPAssertedIdentity", s.preferPAssertedIdentity);
    line("autoRetryOnTransportDisconnect", s.autoRetryOnTransportDisconnect);
    return out;
}

std::ostream& operator<<(std::ostream& out, const InLines<resip::MasterProfile>& profile) {
    const resip::MasterProfile& p = profile.subject;
    Lines line(out, 38);
    const auto optional = [&](const char* label, const auto& value) {
        std::ostringstream text;
        text << value;
        line(label, text.str().empty() ? "<not set>" : text.str());
    };
    line("clientOutboundEnabled", p.getClientOutboundEnabled());
    line("allowBadRegistrationEnabled", p.getAllowBadRegistrationEnabled());
    line.list("AllowedEvents", p.allowedEvents());
    line.list("AllowedMethods", p.allowedMethods(),
              [](std::ostream& to, resip::MethodTypes method) { to << resip::methodName(method); });
    line("DefaultFrom", p.getDefaultFrom());
    line("DefaultMaxRegistrationTime", p.getDefaultMaxRegistrationTime());
    line("DefaultPublicationTime", p.getDefaultPublicationTime());
    line("DefaultRegistrationRetryTime", p.getDefaultRegistrationRetryTime());
    line("DefaultRegistrationTime", p.getDefaultRegistrationTime());
    line("DefaultSessionTime", p.getDefaultSessionTime());
    line("DefaultSessionTimerMode", p.getDefaultSessionTimerMode());
    line("DefaultStaleCallTime", p.getDefaultStaleCallTime());
    line("DefaultStaleReInviteTime", p.getDefaultStaleReInviteTime());
    line("DefaultSubscriptionTime", p.getDefaultSubscriptionTime());
    line("ExpressOutboundAsRouteSetEnabled", p.getExpressOutboundAsRouteSetEnabled());
    line("ExtraHeadersInReferNotifySipFragEnabled", p.getExtraHeadersInReferNotifySipFragEnabled());
    line("FixedTransportInterface", p.getFixedTransportInterface());
    line("ForceOutboundProxyOnAllRequestsEnabled", p.getForceOutboundProxyOnAllRequestsEnabled());
    line("ImsAuthHost", p.getImsAuthHost());
    line("ImsAuthUserName", p.getImsAuthUserName());
    line("MethodParamInReferToEnabled", p.getMethodParamInReferToEnabled());
    optional("InstanceId", p.getInstanceId());
    line("KeepAliveTimeForDatagram", p.getKeepAliveTimeForDatagram());
    line("KeepAliveTimeForStream", p.getKeepAliveTimeForStream());
    optional("OutboundProxy", p.getOutboundProxy());
    optional("OverrideHostAndPort", p.getOverrideHostAndPort());
    line("RegId", p.getRegId());
    line("RinstanceEnabled", p.getRinstanceEnabled());
    line("RportEnabled", p.getRportEnabled());
    line.list("ServiceRoute", p.getServiceRoute());
    line.list("SupportedMimeTypes(resip::INVITE)", p.supportedMimeTypes(resip::INVITE));
    line.list("SupportedOptionTags", p.supportedOptionTags(resip::INVITE));
    line("UacReliableProvisionalMode", p.getUacReliableProvisionalMode());
    line("UasReliableProvisionalMode", p.getUasReliableProvisionalMode());
    optional("UserAgentCapabilities", p.getUserAgentCapabilities());
    line("gruuEnabled", p.getGruuEnabled());
    return out;
}

}  // namespace SipAccount
}  // namespace Orvane
