#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

#include <cstdint>

namespace Orvane {
namespace PeerConnection {

// Never used twice in one process.
using PeerConnectionHandle = unsigned int;
using MediaStreamHandle = unsigned int;
using PlaySoundHandle = unsigned int;

enum NatTraversalMode : int {
    NatTraversalMode_None = 0,
    NatTraversalMode_Auto = 1,  ///< ICE, with a relay if there is one; a browser needs it
    NatTraversalMode_STUN = 2,
    NatTraversalMode_TURN = 3,
    NatTraversalMode_ICE = 4,
};

enum SecureMediaMode : int {
    SecureMediaMode_None = 0,
    SecureMediaMode_SDES = 1,
    SecureMediaMode_DTLS = 2,
};

enum NatTraversalServerType : int {
    NatTraversalServerType_StunAndTurn = 0,
    NatTraversalServerType_StunOnly = 1,
    NatTraversalServerType_TurnOnly = 2,
};

/// How a connection reaches its peer. The defaults hold until others are set.
struct PeerConnectionSettings {
    orv::string sessionName;  ///< for the descriptions
    orv::string certAor;      ///< whom the certificate of DTLS names; empty: nobody

    NatTraversalMode natTraversalMode = NatTraversalMode_Auto;

    /// For each stream whose own MediaEncryptionOptions are untouched.
    SecureMediaMode secureMediaMode = SecureMediaMode_None;
    bool secureMediaRequired = false;

    orv::string natTraversalServerHostname;  ///< of STUN and TURN; empty: none
    orv::string natTraversalServerUsername;
    orv::string natTraversalServerPassword;
    int natTraversalServerPort = 3478;
    NatTraversalServerType natTraversalServerType = NatTraversalServerType_StunAndTurn;

    /// Our address. Empty: the one that leads to the Internet, or to a peer that calls. Who calls
    /// a peer elsewhere, as beside a VPN or with IPv6 alone, says it here.
    orv::string localInterface;
    orv::string forcedHostCandidate;    ///< in its place, wherever the peer reads it
    bool useUnixDomainSockets = false;  ///< not supported

    int mixId = -1;           ///< streams with the same hear each other
    int mixContribution = 1;  ///< 0: the phone's other calls do not hear this one, nor it them

    // For video
    bool startPaused = false;       ///< no pictures until the camera, or a share, is next started
    int videoCaptureDeviceId = -1;  ///< Media::Video::kScreenShareDevice: the shared screen
    bool adaptVideoCodecOnRemotePacketLoss = false;
    bool isScreenshare = false;  ///< sends it in full size, so that it can be read
    int videoStreamOption = 0;
    int videoMaxBitrateKbps = 2000;
    int videoTargetBitrateKbps = 2000;
    int videoStartBitrateKbps = 2000;
    int videoMinBitrateKbps = 500;

    bool rtcpEnabled = true;
    bool rtcpMux = false;  ///< a browser takes nothing else than true
    /// Candidates name ports four above ours, for a relay between them.
    bool useRandomPortsInIceCandidates = false;
    int mediaDscp = 46;
};

enum MediaType : int {
    MediaType_Audio = 1,
    MediaType_Video = 2,
};

enum MediaDirection : int {
    MediaDirection_None = 0,
    MediaDirection_SendRecv = 1,
    MediaDirection_SendOnly = 2,
    MediaDirection_RecvOnly = 3,
    MediaDirection_Inactive = 4,
};

enum MediaEncryptionMode : int {
    MediaEncryptionMode_Unencrypted = 1,
    MediaEncryptionMode_SRTP_SDES_Encrypted = 2,
    MediaEncryptionMode_SRTP_DTLS_Encrypted = 4,  ///< a browser takes nothing else
};

enum MediaCryptoSuite : int {
    MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32 = 0,
    MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80 = 1,
    MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32 = 2,
    MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80 = 3,
    MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32 = 4,
    MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80 = 5,
    MediaCryptoSuite_AEAD_AES_128_GCM = 10,
    MediaCryptoSuite_AEAD_AES_256_GCM = 11,
};

enum SessionDescriptionType : int {
    SessionDescriptionType_Offer = 0,
    SessionDescriptionType_Answer = 1,
    SessionDescriptionType_Pranswer = 2,
};

enum SignalingState : int {
    SignalingState_Stable = 0,
    SignalingState_HaveLocalOffer = 1,
    SignalingState_HaveRemoteOffer = 2,
    SignalingState_HaveLocalPranswer = 3,
    SignalingState_HaveRemotePranswer = 4,
    SignalingState_Closed = 5,
};

/// An SDP text, ours or the peer's.
struct SessionDescription {
    orv::string sdpString;
    /// How many characters of it count; 0, or more than there are: all.
    unsigned int sdpLen = 0;
    SessionDescriptionType sdpType = SessionDescriptionType_Offer;
};

struct MediaCodec {
    orv::string codecPayloadName;  ///< as descriptions write it: "opus"
    int codecFrequency = 0;        ///< Hz
};

struct MediaEncryptionOptions {
    MediaEncryptionMode mediaEncryptionMode = MediaEncryptionMode_Unencrypted;
    bool secureMediaRequired = false;  ///< else a peer without encryption is taken, too
    MediaCryptoSuite mediaCryptoSuite = MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80;
    orv::vector<MediaCryptoSuite> mediaCryptoSuites;  ///< not looked at: the one above counts
};

/// One medium of a connection.
struct PeerConnectionMediaInfo {
    MediaType mediaType = MediaType_Audio;
    MediaDirection mediaDirection = MediaDirection_SendRecv;
    MediaEncryptionOptions mediaEncryptionOptions;
    MediaStreamHandle mediaStream = 0;  ///< filled in, as is the next
    int mediaStreamId = -1;             ///< the engine's channel; -1: none yet
    orv::vector<MediaCodec> codecs;     ///< none: all that are enabled
    orv::string label;
};

/// What comes with each piece of received audio. Valid during the call.
struct AudioCallbackFrameInfo {
    PeerConnectionHandle peerConnectionHandle = 0;
    MediaStreamHandle mediaStreamHandle = 0;
    unsigned int callbackId = 0;  ///< as `addAudioCallback` gave it
    unsigned int sampleRate = 0;
    void* userData = nullptr;
    /// 1 in the last call for a stream, which has no audio: `userData` can go.
    std::uint8_t isFinal = 0;
};

/// 16-bit samples of one channel. `bytes` is their length, and they are valid during the call.
using AudioCallback = void (*)(const AudioCallbackFrameInfo* info, unsigned int bytes,
                               const void* audio);

struct AudioCallbackConfig {
    unsigned int sampleRate = 48000;  ///< or 8000, 16000, 32000
    AudioCallback callback = nullptr;
    void* userData = nullptr;
    /// Of each call: a multiple of 10 up to 1000; 0: whatever has come.
    unsigned int frameDurationMs = 0;
};

}  // namespace PeerConnection
}  // namespace Orvane
