#pragma once

#include <orvane/IpVersion.h>
#include <orvane/SipAccountSettings.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace XmppAccount {

using SipAccount::SSLVersion;

/// The names are also the keys of the settings' JSON form.
struct XmppAccountSettings {
    orv::string username;
    orv::string domain;
    orv::string password;
    orv::string proxy;      ///< the host to connect to; "": found through the domain
    unsigned int port = 0;  ///< 0: found through the domain
    orv::string resource;   ///< "": the server chooses. Another log-in with it ends ours for good
    int priority = 0;       ///< -128 to 127
    orv::string softwareName = "Orvane-based Client";
    orv::string softwareVersion = "1.0";
    orv::string softwareOS;
    orv::string identityCategory = "client";
    orv::string identityType = "phone";

    unsigned int connectTimeOut = 10;         ///< seconds for each address of the server
    unsigned int connectRandomInterval = 30;  ///< seconds, at most, on top of each delay
    unsigned int keepAliveTime = 30;          ///< seconds
    bool usePingKeepAlive = false;            ///< with a request instead of a blank

    orv::vector<orv::string> fileTransfileProxies;
    bool enableLocalSocks5Proxy = true;
    bool enableRemoteStreamHostDiscovery = true;
    unsigned int httpFileUploadTransferRate = 0;  ///< bytes per second; 0: no limit

    SSLVersion sslVersion = SipAccount::TLS_DEFAULT;
    orv::string cipherSuite;  ///< "": what the phone's SslCipherOptions say
    bool ignoreCertVerification = false;
    orv::vector<orv::string> additionalCertPeerNames;  ///< accepted besides the domain
    orv::vector<orv::string> acceptedCertPublicKeys;   ///< accepted whatever the certificate says
    orv::vector<orv::string> requiredCertPublicKeys;   ///< nobody else is accepted
    bool logXmppStanzas = true;

    IpVersion ipVersion = IpVersion_V4;
    orv::vector<orv::string> nameServers;            ///< instead of the system's
    orv::vector<orv::string> additionalNameServers;  ///< besides the system's

    bool enableStreamManagement = true;
    /// Name a `resource` as well. Otherwise what contacts write to a program that has broken down
    /// waits in its lost session, and the one started after it gets it minutes later.
    bool enableStreamResumption = false;
    int maxStreamResumptionTimeout = 600;  ///< seconds
    orv::string streamManagementId;
    int streamManagementSequence = 0;

    bool publishInitialPresenceAsAvailable = true;
    bool fallbackOnResourceConflict = false;
    bool enableCompression = true;
    bool enableXmppPresence = true;
    bool enableXmppStanza = true;
    unsigned int unrequestedAckSendIntervalSec = 60;  ///< 0: none
    bool enableSeeOtherHost = false;
    bool logTlsEncryptionKey = false;  ///< logs the id of each TLS session; never a key

    /// For peers of old (XEP-0022). While it is on, no receipts and read marks pass to and from the
    /// clients of today: set it to false, unless you know that your peers need it.
    bool legacyChatXepSupport = true;
    bool enableChatDeliveryReceipts = true;
    bool enableChatReadReceipts = true;
    bool supportChatMessageStyling = true;
    bool enableGroupChatDeliveryReceipts = false;
    bool enableGroupChatReadReceipts = false;
};

/// How uploads of files check the server's certificate.
struct XmppAccountSettingsInternal {
    /// 0: as `ignoreCertVerification` says; 2: not at all; else by the other fields
    unsigned int uploadCertVerificationMode = 0;
    int uploadCertAcceptanceMode = 0;
    orv::string uploadCertPath;
    bool uploadCertFlag = false;
};

}  // namespace XmppAccount
}  // namespace Orvane
