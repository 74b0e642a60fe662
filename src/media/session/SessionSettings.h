#pragma once

#include <vector>

#include "MediaTypes.h"
#include "media/transport/SrtpCryptoSuite.h"

namespace recon {

/// How a session without SIP binds, sends and describes itself.
struct SessionSettings {
    resip::Data localInterface;  ///< the address to bind; needed
    resip::Data sessionName;
    int sessionBandwidth = 0;  ///< bit/s; 0: none is named
    resip::Data certAor;       ///< whom the DTLS certificate names; empty: nobody

    int natTraversalMode = 0;  ///< 0 none, 1 and 4 ICE, 2 STUN, 3 TURN
    resip::Data natTraversalServerHostname;
    int natTraversalServerPort = 3478;
    bool useTurnServer = true;
    resip::Data natTraversalServerUsername;
    resip::Data natTraversalServerPassword;
    bool useUnixDomainSockets = false;  ///< refused
    /// In place of our own address, wherever the peer reads it.
    resip::Data forcedHostCandidate;
    /// Candidates name ports four above ours, for a relay between them.
    bool useRandomPortsInIceCandidates = false;

    int mixId = -1;
    int mixContribution = 1;
    int sendEnabledFlag = 1;  ///< 0: no keepalives
    bool rtcpEnabled = true;
    bool rtcpMux = false;  ///< browsers take nothing else
    int mediaDscp = 46;    ///< of sound

    bool startPaused = false;  ///< this one and the others are for video
    int videoCaptureDeviceId = -1;
    bool adaptVideoCodecOnRemotePacketLoss = false;
    bool isScreenshare = false;
    int videoParameter = 0;
    int videoMaxBitrateKbps = 2000;
    int videoTargetBitrateKbps = 2000;
    int videoStartBitrateKbps = 2000;
    int videoMinBitrateKbps = 500;
};

/// What the owner of a session wants of one medium.
struct SessionMediaOptions {
    SecureMediaMode encryption = SecureMediaMode::None;
    bool secureMediaRequired = false;
    /// The SrtpCryptoSuite to begin with; 8: offer all.
    int cryptoSuite = flowmanager::InvalidCryptoSuite;
    resip::Data srtpKey;     ///< master key and salt, for the suites that it fits; else random ones
    int dtlsVersion = 1000;  ///< a SecurityTypes::SSLType
    resip::Data dtlsCiphers;
    resip::Data dtlsExtra;  ///< parameters for the key exchange

    struct Codec {
        resip::Data name;
        int rate = 0;
    };
    std::vector<Codec> codecs;  ///< none: all that are enabled
    resip::Data label;
};

}  // namespace recon
