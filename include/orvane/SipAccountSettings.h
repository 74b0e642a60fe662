#pragma once

#include <orvane/IpVersion.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {

struct SipParameterType {
    orv::string name;
    orv::string value;
};

struct SipResponseType {
    orv::string method;
    unsigned int responseCode = 0;
};

namespace SipAccount {

enum SipAccountTransportType : unsigned int {
    /// What the servers' DNS entries prefer. Without such entries UDP alone is tried.
    SipAccountTransport_Auto = 1,
    SipAccountTransport_UDP = 2,
    SipAccountTransport_TCP = 3,
    SipAccountTransport_TLS = 4,
    SipAccountTransport_Unknown = 5,
};

/// Whether the two sides of a call show each other now and then that they are still there.
enum SipAccountSessionTimerMode : int {
    /// The call of a peer that has lost its power or its network goes on until the application
    /// ends it.
    SipAccountSessionTimerMode_Inactive = 1,
    SipAccountSessionTimerMode_Optional = 2,  ///< in calls whose peer asks for it
    /// In every call, also with peers that know nothing of it. For programs that nobody watches,
    /// such as those that answer calls by themselves.
    SipAccountSessionTimerMode_Required = 3,
    SipAccountSessionTimerMode_Always = 4,  ///< the same as Required
};

enum StunServerSourceType : int {
    StunServerSource_None = 0,
    StunServerSource_SRV = 1,  ///< the DNS entries of the account's domain
    StunServerSource_Custom = 2,
};

using Orvane::IpVersion;
using Orvane::IpVersion_Auto;
using Orvane::IpVersion_Auto_PreferV6;
using Orvane::IpVersion_V4;
using Orvane::IpVersion_V6;

/// The same numbers as TLSVersion.
enum SSLVersion : int {
    TLS_DEFAULT = -1,  ///< what the phone's SslCipherOptions say
    SSL_NONE = 0,
    SSL_V2 = 1,
    SSL_V3 = 2,
    TLS_V1_0 = 3,
    TLS_V1_1 = 4,
    TLS_V1_2 = 5,
    TLS_V1_3 = 6,
    SSL_HIGHEST = 1000,
    TLS_NON_DEPRECATED = 1001,
};

enum KeepAliveMode : int {
    KeepAliveMode_Default = 0,
    KeepAliveMode_NoKeepAlives = 1,
    KeepAliveMode_CRLFCRLF = 2,
};

/// On which connections calls stay when the network changes under them.
enum TransportHoldover : int {
    TransportHoldover_None = 0,
    TransportHoldover_All = 1,
    TransportHoldover_V4 = 2,
    TransportHoldover_V6 = 3,
};

enum NetworkChangeFilter : int {
    NetworkChangeFilter_None = 0,
    /// When only the IP version that is not in use changes, the account just refreshes its
    /// registration, and its connections stay.
    NetworkChangeFilter_IpVer = 1,
};

enum TunnelType : int {
    TunnelType_TSCF = 0,
    TunnelType_MarvoltTunnel = 1,
    TunnelType_Unknown = 2,
};

enum TunnelTransportType : int {
    TunnelTransport_Auto = 0,
    TunnelTransport_UDP = 1,
    TunnelTransport_TCP = 2,
    TunnelTransport_TLS = 3,
    TunnelTransport_DTLS = 4,
};

enum TunnelMediaTransportType : int {
    TunnelMediaTransport_Default = 0,
    TunnelMediaTransport_DatagramPreferred = 1,
    TunnelMediaTransport_DatagramOnly = 2,
    TunnelMediaTransport_StreamPreferred = 3,
    TunnelMediaTransport_StreamOnly = 4,
};

struct TunnelConfig {
    bool useTunnel = false;
    TunnelType tunnelType = TunnelType_Unknown;
    orv::string server;
    TunnelTransportType transportType = TunnelTransport_Auto;
    TunnelMediaTransportType mediaTransportType = TunnelMediaTransport_Default;
    unsigned int redundancyFactor = 0;
    bool doLoadBalancing = false;
    bool ignoreCertVerification = false;
    bool disableNagleAlgorithm = false;
    orv::string marvoltTunnelURL;
    orv::string marvoltTunnelToken;
    orv::string marvoltTunnelSessionID;
    bool marvoltTunnelTestConnection = false;
    bool logMarvoltTunnelTransportTraces = true;
    bool marvoltTunnelSkipHandshake = false;
};

/// Everything that an account can be told. `username`, `domain` and `password` make an account that
/// registers; the defaults serve for the rest.
/// These are kept and have no effect: `XCAPRoot`, `enableRegeventDeregistration`,
/// `stunServerSource` and `stunServer` (see SipConversationSettings), and `addCryptoKeyPadding`
/// (keys always have their padding).
struct SipAccountSettings {
    // Who: sip:username@domain.
    orv::string username;
    orv::string domain;  ///< "example.org"; also with a port
    orv::string password;
    orv::string displayName;
    orv::string auth_username;  ///< if not `username`
    orv::string auth_realm;     ///< if not whatever the server asks for

    // Servers and registration. Intervals are in seconds.
    bool useRegistrar = true;
    orv::string outboundProxy;  ///< "sip.example.org" or "192.0.2.10:5070", if not `domain`
    bool alwaysRouteViaOutboundProxy = false;
    unsigned int registrationIntervalSeconds = 3600;
    /// The pauses between attempts after a failure.
    unsigned int minimumRegistrationIntervalSeconds = 5;
    unsigned int maximumRegistrationIntervalSeconds = 3600;

    // Transport. An account without TLS can neither write to "sips:" addresses nor call them.
    bool useRport = true;  ///< without it most servers cannot reach an account that uses TLS
    unsigned int sipTransportType = SipAccountTransport_Auto;  ///< a SipAccountTransportType
    bool excludeEncryptedTransports = false;
    orv::string userAgent = "Orvane-based UA";
    unsigned int udpKeepAliveTime = 30;   ///< seconds
    unsigned int tcpKeepAliveTime = 120;  ///< seconds, also for TLS
    bool useOutbound = false;             ///< RFC 5626
    bool useGruu = false;                 ///< RFC 5627
    orv::string otherNonEscapedCharsInUri;

    /// None: the system's own.
    orv::vector<orv::string> nameServers;
    orv::vector<orv::string> additionalNameServers;

    SipAccountSessionTimerMode sessionTimerMode = SipAccountSessionTimerMode_Inactive;
    unsigned int sessionTimeSeconds = 0;  ///< a dead call ends by then; less than 90 count as 90

    StunServerSourceType stunServerSource = StunServerSource_None;
    orv::string stunServer;

    // Whom to trust with TLS: the authorities that the system trusts, or those of a folder (see
    // SipAccountManagerInternal). Keys are written like SipTLSConnectionInfo::publicKey.
    bool ignoreCertVerification = false;
    orv::vector<orv::string> additionalCertPeerNames;  ///< as good as the name of the server
    orv::vector<orv::string> acceptedCertPublicKeys;   ///< trusted with any certificate
    orv::vector<orv::string> requiredCertPublicKeys;   ///< if there are any: nobody else is trusted

    unsigned int sipQosSettings = 40;  ///< DSCP of all signalling
    bool useImsAuthHeader = false;
    /// Local ports. 0: the system chooses.
    int minSipPort = 0;
    int maxSipPort = 0;
    int defaultSipPort = 5060;
    int defaultSipsPort = 5061;
    bool useMethodParamInReferTo = false;  ///< transfers say ";method=INVITE"
    bool useInstanceId = false;
    bool answerModeSupported = false;  ///< RFC 5373

    IpVersion ipVersion = IpVersion_V4;
    SSLVersion sslVersion = TLS_DEFAULT;
    orv::string cipherSuite;  ///< "": what the phone's SslCipherOptions say
    bool enableLegacyServerConnect = false;

    /// Answers of the server that make the account register again. A mobile network that has lost
    /// the account says so with a 504 to its next call: {"INVITE", 504}.
    orv::vector<SipResponseType> reRegisterOnResponseTypes{{"REGISTER", 500},
                                                           {"REGISTER", 503},
                                                           {"REGISTER", 504},
                                                           {"REGISTER", 407},
                                                           {"REGISTER", 408}};
    bool enableRegeventDeregistration = false;  ///< RFC 3680
    bool enableDNSResetOnRegistrationRefresh = false;
    bool enableAuthResetUponDNSReset = false;

    orv::string XCAPRoot;
    TunnelConfig tunnelConfig;  ///< there are no tunnels: with one the account cannot be enabled
    orv::vector<SipParameterType> capabilities;
    orv::vector<SipParameterType> additionalFromParameters;
    /// The local one to send from. "127.0.0.1" talks to programs on this machine alone, and works
    /// without a network.
    orv::string sourceAddress;
    /// Callers are who the server says they are (RFC 3325), and not who they say. Not for a server
    /// that hands on what callers write there themselves.
    bool preferPAssertedIdentity = true;

    // When the connection to the registrar breaks, nobody reaches the account until its next
    // refresh, up to an hour later, though it says "registered". Two settings see to that:
    // `useOptionsPing`, and this one, which is faster.
    /// Registers anew when the connection ends. `sipTransportType` has to be TCP or TLS.
    bool autoRetryOnTransportDisconnect = false;
    KeepAliveMode keepAliveMode = KeepAliveMode_Default;
    /// Marks our contact at the registrar with a number that only the server learns. Over UDP that
    /// tells the server's own calls from forged ones. Without it, or without a registrar, they are
    /// not answered by themselves, and cannot make the phone dial.
    bool useRinstance = true;
    bool enableNat64Support = true;
    /// Anonymous calls tell the server who calls, and ask it to hide that from the other end.
    bool usePrivacyHeaderOnlyForAnonymous = false;
    /// For mobile networks. This system never reports one.
    TransportHoldover transportHoldover = TransportHoldover_None;
    /// Asks the server again and again whether it is there, and registers anew unless it says yes,
    /// or when its answer shows that a router on the way has forgotten the phone.
    bool useOptionsPing = false;
    unsigned int optionsPingInterval = 0;  ///< milliseconds, 1000 at least; 0: never

    // This client's own certificate. Servers see a new one from the next connection on.
    orv::string userCertificatePEM = "none";
    orv::string userPrivateKeyPEM;

    bool forceListenSocket = false;  ///< accept TLS connections, too; TCP ones always are
    orv::string localGroup;
    /// For how long a request waits for its answer; 0: 32 seconds. Behind a firewall that drops UDP
    /// an account with 4000 is registered over TCP after 10 seconds, not 38.
    unsigned int overrideMsecsTimerF = 0;
    unsigned int minInvite200RetransmitIntervalSec = 0;
    bool addCryptoKeyPadding = false;
    NetworkChangeFilter networkChangeFilter = NetworkChangeFilter_IpVer;
};

}  // namespace SipAccount
}  // namespace Orvane
