#include "SettingsChange.h"

#include <algorithm>

namespace Orvane {
namespace SipAccount {

namespace {

template <typename Record, typename... Members>
bool isEqual(const Record& a, const Record& b, Members... members) {
    return ((a.*members == b.*members) && ...);
}

bool isSameTunnel(const TunnelConfig& a, const TunnelConfig& b) {
    using T = TunnelConfig;
    return isEqual(a, b, &T::useTunnel, &T::tunnelType, &T::server, &T::transportType,
                   &T::mediaTransportType, &T::redundancyFactor, &T::doLoadBalancing,
                   &T::ignoreCertVerification, &T::disableNagleAlgorithm, &T::marvoltTunnelURL,
                   &T::marvoltTunnelToken, &T::marvoltTunnelSessionID,
                   &T::marvoltTunnelTestConnection, &T::logMarvoltTunnelTransportTraces);
}

bool isSameList(const orv::vector<orv::string>& a, const orv::vector<orv::string>& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
}

}  // namespace

bool needsRestart(const SipAccountSettings& from, const SipAccountSettings& to) {
    using S = SipAccountSettings;
    return !isEqual(from, to, &S::username, &S::domain, &S::password, &S::displayName,
                    &S::auth_username, &S::auth_realm, &S::useRegistrar, &S::outboundProxy,
                    &S::alwaysRouteViaOutboundProxy, &S::registrationIntervalSeconds,
                    &S::minimumRegistrationIntervalSeconds, &S::maximumRegistrationIntervalSeconds,
                    &S::useRport, &S::sipTransportType, &S::userAgent, &S::udpKeepAliveTime,
                    &S::tcpKeepAliveTime, &S::useOutbound, &S::otherNonEscapedCharsInUri,
                    &S::sessionTimerMode, &S::sessionTimeSeconds, &S::stunServerSource,
                    &S::stunServer, &S::ignoreCertVerification, &S::sipQosSettings,
                    &S::useImsAuthHeader, &S::minSipPort, &S::maxSipPort, &S::defaultSipPort,
                    &S::defaultSipsPort, &S::useMethodParamInReferTo, &S::ipVersion, &S::sslVersion,
                    &S::cipherSuite, &S::enableRegeventDeregistration,
                    &S::enableDNSResetOnRegistrationRefresh, &S::enableAuthResetUponDNSReset,
                    &S::XCAPRoot, &S::usePrivacyHeaderOnlyForAnonymous, &S::overrideMsecsTimerF) ||
           !isSameTunnel(from.tunnelConfig, to.tunnelConfig) ||
           !isSameList(from.additionalCertPeerNames, to.additionalCertPeerNames) ||
           !isSameList(from.acceptedCertPublicKeys, to.acceptedCertPublicKeys) ||
           !isSameList(from.requiredCertPublicKeys, to.requiredCertPublicKeys) ||
           // Other servers in the same number are taken over at the next network change.
           from.nameServers.size() != to.nameServers.size();
}

}  // namespace SipAccount
}  // namespace Orvane
