#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace Orvane {
namespace SipConversation {

/// One call, from `createConversation` or its arrival to its end. No two calls of a process share
/// one. 0: none.
using SipConversationHandle = unsigned int;

// ---- Media

enum MediaType : int {
    MediaType_Audio = 1,
    MediaType_Video = 2,
};

/// Seen from the side that says it.
enum MediaDirection : int {
    MediaDirection_None = 0,  ///< there is no such medium
    MediaDirection_SendReceive = 1,
    MediaDirection_SendOnly = 2,
    MediaDirection_ReceiveOnly = 3,
    MediaDirection_Inactive = 4,
};

enum MediaEncryptionMode : int {
    MediaEncryptionMode_Unencrypted = 1,
    /// SRTP with keys from the session description: as secret as the signalling.
    MediaEncryptionMode_SRTP_SDES_Encrypted = 2,
    /// SRTP with keys that the two ends of the stream agree on.
    MediaEncryptionMode_SRTP_DTLS_Encrypted = 4,
};

enum MediaCryptoSuite : int {
    MediaCryptoSuite_None = 0,
    MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32 = 1,
    MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80 = 2,
    MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32 = 3,
    MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80 = 4,
    MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32 = 5,
    MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80 = 6,
    MediaCryptoSuite_AEAD_AES_128_GCM = 10,
    MediaCryptoSuite_AEAD_AES_256_GCM = 11,
};

struct MediaEncryptionOptions {
    MediaEncryptionMode mediaEncryptionMode = MediaEncryptionMode_Unencrypted;
    bool secureMediaRequired = false;  ///< rather no call than one in clear
    /// The preferred one first. Keys of the AEAD suites lose their padding in some media relays,
    /// and some phones behind those hear nothing then: AES_CM_128_HMAC_SHA1_80 at the front serves
    /// them.
    orv::vector<MediaCryptoSuite> mediaCryptoSuites{
        MediaCryptoSuite_AEAD_AES_128_GCM,        MediaCryptoSuite_AEAD_AES_256_GCM,
        MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80, MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80,
        MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80, MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32,
        MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32, MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32};
};

struct AudioCodec {
    int pltype = 0;  ///< the payload type
    /// "opus". A call for which `configureMedia` names a codec offers it even if it is switched
    /// off, and before the others of its priority.
    char plname[32] = {};
    int plfreq = 0;   ///< Hz
    int pacsize = 0;  ///< samples in a packet
    int channels = 0;
    int rate = 0;  ///< bit/s
    unsigned int priority = 0;
    orv::string displayName;
};

struct VideoCodec {
    char plName[32] = {};
    unsigned int plType = 0;
    unsigned int width = 0;
    unsigned int height = 0;
    unsigned int startBitrate = 0;  ///< kbit/s, like the next two
    unsigned int maxBitrate = 0;
    unsigned int minBitrate = 0;
    unsigned int maxFramerate = 0;
    bool hadwareAccelerated = false;
    unsigned int priority = 0;
    orv::string displayName;
};

/// One medium of a call: what you want of it, or what it has come to.
struct MediaInfo {
    MediaType mediaType = MediaType_Audio;
    MediaDirection mediaDirection = MediaDirection_SendReceive;
    MediaCryptoSuite mediaCrypto = MediaCryptoSuite_None;  ///< the one in use
    MediaEncryptionOptions mediaEncryptionOptions;
    AudioCodec audioCodec;
    VideoCodec videoCodec;
    /// 0 keeps the call out of the phone's conference.
    unsigned int conferenceMixContribution = 100;
    bool isLocallyDisabled = false;
    /// Calls with different ones do not hear each other. Counts in a new call alone.
    int conferenceMixId = -1;
    int mediaStreamId = -1;  ///< of the phone's media; only in lists of the peer's
    unsigned int videoCaptureDeviceId = 0xFFFFFFFF;
};

/// How a lost video packet is asked for again.
struct NackSettings {
    unsigned int maxNackListSize = 0;
    unsigned int maxPacketAgeToNack = 0;
    unsigned int maxIncompleteTimeMs = 0;
    unsigned int nackHistorySizeSender = 0;
};

enum SessionDescriptionType : int {
    SessionDescriptionType_Offer = 0,
    SessionDescriptionType_Answer = 1,
};

/// What one side has said of its media, as it stands in the SIP message.
struct SessionDescription {
    orv::string sdpString;
    unsigned short sdpLen = 0;  ///< of `sdpString`; 65535 when that is longer
    SessionDescriptionType sdpType = SessionDescriptionType_Offer;

    virtual ~SessionDescription() = default;
};

/// In degrees.
struct Geolocation {
    double latitude = 0;
    double longitude = 0;
};

// ---- Who answers, a person or the phone itself (RFC 5373)

enum AnswerMode : int {
    AnswerMode_Disabled = 0,
    AnswerMode_Manual = 1,
    AnswerMode_Auto = 2,
};

struct AnswerModeSettings {
    // What we ask of those whom we call
    AnswerMode mode = AnswerMode_Disabled;
    bool privileged = false;
    bool required = false;  ///< rather no call than another answer

    // What callers may ask of us
    bool challenge = true;  ///< only the account's own server may; a proxy speaks for callers
    bool allowManual = true;
    bool allowAuto = true;
    bool allowPrivileged = true;
};

// ---- The calls of an account

enum HoldMode : int {
    HoldMode_RFC3264 = 1,  ///< by the direction of the media
    HoldMode_RFC2543 = 2,  ///< by the address 0.0.0.0, for very old peers
};

/// Whether provisional responses are acknowledged (RFC 3262).
enum PrackMode : int {
    PrackMode_Disabled = 0,
    PrackMode_Supported = 1,  ///< in outgoing calls, if the peer can
    /// Outgoing calls are refused by peers that cannot. Of our own phones only those with the next
    /// mode can.
    PrackMode_Required = 2,
    PrackMode_SupportUasAndUac = 3,
};

enum NatTraversalMode : int {
    NatTraversalMode_None = 0,
    NatTraversalMode_Auto = 1,  ///< ICE when there is a server
    NatTraversalMode_STUN = 2,
    NatTraversalMode_TURN = 3,
    /// Also without a server. Web pages talk by nothing else, and take only calls that are
    /// encrypted by DTLS as well, unless a media server stands in between.
    NatTraversalMode_ICE = 4,
};

enum NatTraversalServerSourceType : int {
    NatTraversalServerSource_None = 0,
    NatTraversalServerSource_SRV = 1,  ///< the one that the DNS names for the account's domain
    NatTraversalServerSource_Custom = 2,
};

enum NatTraversalServerType : int {
    NatTraversalServerType_StunAndTurn = 0,
    NatTraversalServerType_StunOnly = 1,
    NatTraversalServerType_TurnOnly = 2,
};

/// How a call goes on when the account has changed to another network.
enum NetworkChangeHandoverMode : int {
    NetworkChangeHandoverMode_Reinvite = 0,
    /// By a new call to a code of the provider, which joins the two.
    NetworkChangeHandoverMode_Starcode = 1,
};

struct SipConversationSettings {
    orv::string sessionName;
    NatTraversalMode natTraversalMode = NatTraversalMode_None;
    NatTraversalServerSourceType natTraversalServerSource = NatTraversalServerSource_Custom;
    /// "stun.example.org", "192.0.2.10:3479" or "[2001:db8::1]:3479". Without a port: 3478. It is
    /// asked over UDP alone.
    orv::string natTraversalServer;
    NatTraversalServerType natTraversalServerType = NatTraversalServerType_StunAndTurn;
    HoldMode holdMode = HoldMode_RFC3264;
    PrackMode prackMode = PrackMode_Disabled;  ///< from the next `enable` on
    AnswerModeSettings answerMode;
    NetworkChangeHandoverMode networkChangeHandoverMode = NetworkChangeHandoverMode_Reinvite;
    orv::string networkChangeHandoverStarcode;

    // The ports for media; 0: any. The latest settings count, for whichever network they are.
    unsigned int minRtpPort = 0;
    unsigned int maxRtpPort = 0;
    unsigned int minRtpPortAudio = 0;
    unsigned int maxRtpPortAudio = 0;
    unsigned int minRtpPortVideo = 0;
    unsigned int maxRtpPortVideo = 0;

    /// Set new ones before these run out: running calls need them for cameras that join, and when
    /// the server is started anew.
    orv::string turnUsername;
    orv::string turnPassword;
    bool includePPreferredIdentity = false;   ///< when we call
    bool includePAssertedIdentity = false;    ///< when we answer
    bool includeAttribsForStaticPLs = false;  ///< a=rtpmap also for codecs that everybody knows
    bool adornTransferMessages = false;  ///< offers them to the SipConversationAdornmentHandler
};

}  // namespace SipConversation
}  // namespace Orvane
