#pragma once

#include <set>
#include <vector>

#include "SdpCandidate.h"
#include "SdpCodec.h"

namespace sdpcontainer {

/// An address for a medium, and its port.
struct SdpConnection {
    NetworkType networkType = NetworkType::None;
    AddressType addressType = AddressType::None;
    resip::Data address;
    unsigned port = 0;
    unsigned multicastTtl = 0;
};

struct SdpBandwidth {
    BandwidthType type = BandwidthType::None;
    unsigned bandwidth = 0;  ///< kbit/s, but bit/s of TIAS, RS and RR
};

struct SdpCryptoKeyParam {
    CryptoKeyMethod method = CryptoKeyMethod::None;
    resip::Data key;             ///< key and salt, in base 64
    std::uint32_t lifetime = 0;  ///< packets; 0: not said
    std::uint32_t mki = 0;
    unsigned mkiLength = 0;  ///< bytes; 0: packets name no key
};

/// a=crypto
struct SdpCrypto {
    unsigned tag = 0;
    CryptoSuite suite = CryptoSuite::None;
    std::vector<SdpCryptoKeyParam> keyParams;
    unsigned keyDerivationRate = 0;
    bool encryptedSrtp = true, encryptedSrtcp = true, authenticatedSrtp = true;
    FecOrder fecOrder = FecOrder::FecSrtp;
    SdpCryptoKeyParam fecKey;
    unsigned windowSize = 0;
    std::vector<resip::Data> sessionParams;  ///< others, as written
};

/// a=rtcp-fb
struct SdpRtcpFeedback {
    int payloadType = -1;  ///< -1: all
    resip::Data feedback;  ///< "nack pli"
};

/// a=extmap
struct SdpHeaderExtension {
    int id = 0;
    resip::Data uri;
};

/// a=curr and a=conf
struct SdpPrecondition {
    PreconditionType type = PreconditionType::None;
    PreconditionStatusType statusType = PreconditionStatusType::None;
    PreconditionDirection direction = PreconditionDirection::None;
};

/// a=des
struct SdpDesiredPrecondition : SdpPrecondition {
    PreconditionStrength strength = PreconditionStrength::None;
};

/// a=ssrc
struct SdpSsrcAttribute {
    std::uint32_t ssrc = 0;
    resip::Data attribute;  ///< "cname:..."
};

/// One entry of a=remote-candidates
struct SdpRemoteCandidate {
    unsigned component = 0;
    resip::Data address;
    unsigned port = 0;
};

/// A medium of a session description, with everything that the session says for it.
struct SdpMediaLine {
    MediaType mediaType = MediaType::None;
    resip::Data mediaTypeText;
    TransportProtocol protocol = TransportProtocol::None;
    resip::Data protocolText;
    std::vector<SdpCodec> codecs;  ///< the best first
    resip::Data title;

    std::vector<SdpConnection> connections;
    std::vector<SdpConnection> rtcpConnections;  ///< none: no RTCP
    std::vector<SdpBandwidth> bandwidths;
    Direction direction = Direction::None;

    unsigned packetTime = 0, maxPacketTime = 0;  ///< milliseconds; 0: not said
    double maxPacketRate = 0;
    Orientation orientation = Orientation::None;
    resip::Data descriptionLanguage, language;
    unsigned frameRate = 0, quality = 0;
    std::vector<SdpRtcpFeedback> rtcpFeedback;
    std::vector<SdpHeaderExtension> headerExtensions;
    bool rtcpMux = false;
    std::vector<SdpSsrcAttribute> ssrcs;
    resip::Data label;
    resip::Data mid;

    TcpSetup tcpSetup = TcpSetup::None;
    TcpConnection tcpConnection = TcpConnection::None;

    EncryptionMethod encryptionMethod = EncryptionMethod::None;
    resip::Data encryptionKey;
    std::vector<SdpCrypto> cryptos;
    FingerprintHash fingerprintHash = FingerprintHash::None;
    resip::Data fingerprint;
    KeyManagementProtocol keyManagementProtocol = KeyManagementProtocol::None;
    resip::Data keyManagementData;

    std::vector<SdpPrecondition> currentPreconditions, confirmedPreconditions;
    std::vector<SdpDesiredPrecondition> desiredPreconditions;

    // ---- ICE

    resip::Data iceUfrag, icePwd;
    std::vector<SdpRemoteCandidate> remoteCandidates;
    std::vector<SdpCandidatePair> candidatePairs;

    /// Fill the connections first: the next two compare with them.
    void addCandidate(SdpCandidate candidate);
    /// Whether the address for RTP, and that for RTCP, is one of the candidates.
    bool hasRtpCandidate() const noexcept { return mHasRtpCandidate; }
    bool hasRtcpCandidate() const noexcept { return mHasRtcpCandidate; }
    const std::set<SdpCandidate>& candidates() const noexcept { return mCandidates; }

private:
    std::set<SdpCandidate> mCandidates;
    bool mHasRtpCandidate = false, mHasRtcpCandidate = false;
};

}  // namespace sdpcontainer
