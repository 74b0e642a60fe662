/*
 * Lists the members of the account's settings, events and snapshots for the record macros of
 * base/Record.h. Each RECORD names a struct, and FIELD or FIELDS name its members, with flags
 * where a member is secret or needs a restart. The small records come first, since the larger ones
 * hold them: settings hold the tunnel's configuration, and a snapshot holds the settings. A member
 * added to one of the structs is not part of its record until it is named here too.
 */
#pragma once

#include <orvane/SipAccountEventManager.h>
#include <orvane/SipAccountSettings.h>

#include "base/Record.h"

// What the records of accounts consist of.
namespace Orvane {

RECORD(SipParameterType) {
    FIELDS(name, value);
}

RECORD(SipResponseType) {
    FIELDS(method, responseCode);
}
inline std::ostream& operator<<(std::ostream& out, const SipResponseType& type) {
    // A method and a code with a slash between them, such as "REGISTER/503".
    return out << type.method << '/' << type.responseCode;
}

namespace SipAccount {

// None of these members bears kNeedsRestart. The settings below mark `tunnelConfig` as a whole
// instead.
RECORD(TunnelConfig) {
    FIELDS(useTunnel, tunnelType, server, transportType, mediaTransportType, redundancyFactor,
           doLoadBalancing, ignoreCertVerification, disableNagleAlgorithm);
    // Whoever has these can use the tunnel.
    FIELD(marvoltTunnelURL, kSecret);
    // Has a line of its own because it bears a flag. FIELDS takes a run of members without any.
    FIELD(marvoltTunnelToken, kSecret);
    FIELD(marvoltTunnelSessionID, kSecret);
    FIELDS(marvoltTunnelTestConnection, logMarvoltTunnelTransportTraces,
           marvoltTunnelSkipHandshake);
}

// A new setting needs a decision on both flags: kSecret if its value must not be shown, and
// kNeedsRestart if a running account cannot take it over. A member without flags counts as
// neither.
RECORD(SipAccountSettings) {
    FIELD(username, kNeedsRestart);
    FIELD(domain, kNeedsRestart);
    // Flags are joined with `|`. The password is secret, and a change of it also needs a restart.
    FIELD(password, kSecret | kNeedsRestart);
    FIELD(displayName, kNeedsRestart);
    FIELD(auth_username, kNeedsRestart);
    FIELD(auth_realm, kNeedsRestart);
    FIELD(useRegistrar, kNeedsRestart);
    FIELD(outboundProxy, kNeedsRestart);
    FIELD(alwaysRouteViaOutboundProxy, kNeedsRestart);
    FIELD(registrationIntervalSeconds, kNeedsRestart);
    FIELD(minimumRegistrationIntervalSeconds, kNeedsRestart);
    FIELD(maximumRegistrationIntervalSeconds, kNeedsRestart);
    FIELD(useRport, kNeedsRestart);
    FIELD(sipTransportType, kNeedsRestart);
    FIELD(excludeEncryptedTransports);
    FIELD(userAgent, kNeedsRestart);
    FIELD(udpKeepAliveTime, kNeedsRestart);
    FIELD(tcpKeepAliveTime, kNeedsRestart);
    FIELD(useOutbound, kNeedsRestart);
    FIELD(useGruu);
    FIELD(otherNonEscapedCharsInUri, kNeedsRestart);
    FIELD(nameServers);
    FIELD(additionalNameServers);
    FIELD(sessionTimerMode, kNeedsRestart);
    FIELD(sessionTimeSeconds, kNeedsRestart);
    FIELD(stunServerSource, kNeedsRestart);
    FIELD(stunServer, kNeedsRestart);
    FIELD(ignoreCertVerification, kNeedsRestart);
    FIELD(additionalCertPeerNames, kNeedsRestart);
    FIELD(acceptedCertPublicKeys, kNeedsRestart);
    FIELD(requiredCertPublicKeys, kNeedsRestart);
    FIELD(sipQosSettings, kNeedsRestart);
    FIELD(useImsAuthHeader, kNeedsRestart);
    FIELD(minSipPort, kNeedsRestart);
    FIELD(maxSipPort, kNeedsRestart);
    FIELD(defaultSipPort, kNeedsRestart);
    FIELD(defaultSipsPort, kNeedsRestart);
    FIELD(useMethodParamInReferTo, kNeedsRestart);
    FIELD(useInstanceId);
    FIELD(answerModeSupported);
    FIELD(ipVersion, kNeedsRestart);
    FIELD(sslVersion, kNeedsRestart);
    FIELD(cipherSuite, kNeedsRestart);
    FIELD(enableLegacyServerConnect);
    FIELD(reRegisterOnResponseTypes);
    FIELD(enableRegeventDeregistration, kNeedsRestart);
    FIELD(enableDNSResetOnRegistrationRefresh, kNeedsRestart);
    FIELD(enableAuthResetUponDNSReset, kNeedsRestart);
    FIELD(XCAPRoot, kNeedsRestart);
    // One flag for the whole tunnel, so that it covers a change to whichever of its members.
    FIELD(tunnelConfig, kNeedsRestart);
    FIELD(capabilities);
    FIELD(additionalFromParameters);
    FIELD(sourceAddress);
    FIELD(preferPAssertedIdentity);
    FIELD(autoRetryOnTransportDisconnect);
    FIELD(keepAliveMode);
    FIELD(useRinstance);
    FIELD(enableNat64Support);
    FIELD(usePrivacyHeaderOnlyForAnonymous, kNeedsRestart);
    FIELD(transportHoldover);
    FIELD(useOptionsPing);
    FIELD(optionsPingInterval);
    // The user's certificate and private key are marked secret like the password, but bear no
    // restart flag.
    FIELD(userCertificatePEM, kSecret);
    FIELD(userPrivateKeyPEM, kSecret);
    FIELD(forceListenSocket);
    FIELD(localGroup);
    FIELD(overrideMsecsTimerF, kNeedsRestart);
    FIELD(minInvite200RetransmitIntervalSec);
    FIELD(addCryptoKeyPadding);
    FIELD(networkChangeFilter);
}

RECORD(SipTLSConnectionInfo) {
    FIELDS(certificateStatus, issuer, server, peerNames, protocol, cipher, compression, publicKey,
           sslVersion);
}

// `tlsInfo` brings in the record above, so details of the connection are added there and not here.
RECORD(SipAccountStatusChangedEvent) {
    FIELDS(accountStatus, reason, signalingStatusCode, failureRetryAfterSecs, signalingResponseText,
           accountBindingIpAddress, rinstance, transportType, tlsInfo, ipVersionInUse,
           serverIpAddress, serverPort, localIpAddress, localPort, localContactBinding,
           responseTimeMs, callId);
}

// Repeats the members of the status event, from the status down to `callId`, side by side with its
// own and not as a nested record. `reason` is called `statusReason` here. A member added to the
// event therefore has to be added here as well if snapshots shall have it. The settings follow,
// then an error and an adornment, each led by a flag that tells whether it is there.
RECORD(AccountSnapshot) {
    FIELDS(eventId, triggerEvent, snapshotTimestamp, handle, accountStatus, statusReason,
           signalingStatusCode, failureRetryAfterSecs, signalingResponseText,
           accountBindingIpAddress, rinstance, transportType, tlsInfo, ipVersionInUse,
           serverIpAddress, serverPort, localIpAddress, localPort, localContactBinding,
           responseTimeMs, callId, settings, hasError, errorText, hasAdornment, adornmentMessageId,
           adornmentTarget, adornmentMethod, adornmentResponseCode, adornmentMessage);
}

}  // namespace SipAccount
}  // namespace Orvane
