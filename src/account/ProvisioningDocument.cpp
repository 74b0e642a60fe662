#include "ProvisioningDocument.h"

#include "base/LogSubsystem.h"
#include "base/json/Parse.h"

namespace Orvane {
namespace Json {

// The keys are the names of the fields.
#define READ_FIELD(field) ReadMember(value, #field, record.field)

template <>
void Read(const rapidjson::Value& value, SipParameterType& record) {
    READ_FIELD(name);
    READ_FIELD(value);
}

template <>
void Read(const rapidjson::Value& value, SipResponseType& record) {
    READ_FIELD(method);
    READ_FIELD(responseCode);
}

template <>
void Read(const rapidjson::Value& value, SipAccount::TunnelConfig& record) {
    READ_FIELD(useTunnel);
    READ_FIELD(tunnelType);
    READ_FIELD(server);
    READ_FIELD(transportType);
    READ_FIELD(mediaTransportType);
    READ_FIELD(redundancyFactor);
    READ_FIELD(doLoadBalancing);
    READ_FIELD(ignoreCertVerification);
    READ_FIELD(disableNagleAlgorithm);
    READ_FIELD(marvoltTunnelURL);
    READ_FIELD(marvoltTunnelToken);
    READ_FIELD(marvoltTunnelSessionID);
    READ_FIELD(marvoltTunnelTestConnection);
    READ_FIELD(logMarvoltTunnelTransportTraces);
    READ_FIELD(marvoltTunnelSkipHandshake);
}

template <>
void Read(const rapidjson::Value& value, SipAccount::SipAccountSettings& record) {
    READ_FIELD(username);
    READ_FIELD(domain);
    READ_FIELD(password);
    READ_FIELD(displayName);
    READ_FIELD(auth_username);
    READ_FIELD(auth_realm);
    READ_FIELD(useRegistrar);
    READ_FIELD(outboundProxy);
    READ_FIELD(alwaysRouteViaOutboundProxy);
    READ_FIELD(registrationIntervalSeconds);
    READ_FIELD(minimumRegistrationIntervalSeconds);
    READ_FIELD(maximumRegistrationIntervalSeconds);
    READ_FIELD(useRport);
    READ_FIELD(sipTransportType);
    READ_FIELD(excludeEncryptedTransports);
    READ_FIELD(userAgent);
    READ_FIELD(udpKeepAliveTime);
    READ_FIELD(tcpKeepAliveTime);
    READ_FIELD(useOutbound);
    READ_FIELD(useGruu);
    READ_FIELD(otherNonEscapedCharsInUri);
    READ_FIELD(nameServers);
    READ_FIELD(additionalNameServers);
    READ_FIELD(sessionTimerMode);
    READ_FIELD(sessionTimeSeconds);
    READ_FIELD(stunServerSource);
    READ_FIELD(stunServer);
    READ_FIELD(ignoreCertVerification);
    READ_FIELD(additionalCertPeerNames);
    READ_FIELD(acceptedCertPublicKeys);
    READ_FIELD(requiredCertPublicKeys);
    READ_FIELD(sipQosSettings);
    READ_FIELD(useImsAuthHeader);
    READ_FIELD(minSipPort);
    READ_FIELD(maxSipPort);
    READ_FIELD(defaultSipPort);
    READ_FIELD(defaultSipsPort);
    READ_FIELD(useMethodParamInReferTo);
    READ_FIELD(useInstanceId);
    READ_FIELD(answerModeSupported);
    READ_FIELD(ipVersion);
    READ_FIELD(sslVersion);
    READ_FIELD(cipherSuite);
    READ_FIELD(enableLegacyServerConnect);
    READ_FIELD(reRegisterOnResponseTypes);
    READ_FIELD(enableRegeventDeregistration);
    READ_FIELD(enableDNSResetOnRegistrationRefresh);
    READ_FIELD(enableAuthResetUponDNSReset);
    READ_FIELD(XCAPRoot);
    READ_FIELD(tunnelConfig);
    READ_FIELD(capabilities);
    READ_FIELD(additionalFromParameters);
    READ_FIELD(sourceAddress);
    READ_FIELD(preferPAssertedIdentity);
    READ_FIELD(autoRetryOnTransportDisconnect);
    READ_FIELD(keepAliveMode);
    READ_FIELD(useRinstance);
    READ_FIELD(enableNat64Support);
    READ_FIELD(usePrivacyHeaderOnlyForAnonymous);
    READ_FIELD(transportHoldover);
    READ_FIELD(useOptionsPing);
    READ_FIELD(optionsPingInterval);
    READ_FIELD(userCertificatePEM);
    READ_FIELD(userPrivateKeyPEM);
    READ_FIELD(forceListenSocket);
    READ_FIELD(localGroup);
    READ_FIELD(overrideMsecsTimerF);
    READ_FIELD(minInvite200RetransmitIntervalSec);
    READ_FIELD(addCryptoKeyPadding);
    READ_FIELD(networkChangeFilter);
}

#undef READ_FIELD

}  // namespace Json

namespace SipAccount {
namespace {

constexpr int kSuccess = 0;
constexpr int kFailure = static_cast<int>(0x80000001);

void warn(std::string_view text) {
    LOG_AT(Warning, LogSubsystem::SIP_ACCOUNT, "Invalid provisioning format, " << text);
}

}  // namespace

int decodeProvisioningDocument(const orv::string& document,
                               orv::vector<SipAccountSettings>& accounts) {
    rapidjson::Document root;
    if (!Json::parse(document.view(), root)) {
        warn("parse error occured:" + std::to_string(root.GetParseError()) + "Aborting decode.");
        return kFailure;
    }
    const rapidjson::Value* const list = Json::findMember(root, "sipAccount");
    if (!list) {
        warn("sipAccount node missing. Aborting decode.");
        return kFailure;
    }
    if (!list->IsArray()) {
        warn("sipAccount node not an array. Aborting decode.");
        return kFailure;
    }
    for (const rapidjson::Value& account : list->GetArray()) {
        const rapidjson::Value* const settings = Json::findMember(account, "sipAccountSettings");
        if (!settings) {
            warn("sipAccountSettings node missing.");
        } else if (!settings->IsObject()) {
            warn("sipAccountSettings not an object.");
        } else {
            accounts.push_back({});
            Json::Read(*settings, accounts.back());
        }
    }
    return kSuccess;
}

}  // namespace SipAccount
}  // namespace Orvane
