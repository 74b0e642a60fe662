/*
 * Turns a parsed resip session description into the sdpcontainer model. convert() first bounds the
 * work, then copies what belongs to the session, and at last converts each medium, handing down
 * the session's key and its answer on RTCP as fallbacks. Within a medium the order counts: the
 * bandwidths decide whether there are RTCP connections, those are derived from the RTP ones, and
 * both must be in place before addCandidate() compares with them. An unknown word becomes the
 * fallback value of its enum or is left out, while a ParseException from a reader passes through
 * and ends the whole conversion.
 */
#include "SdpBodyConverter.h"

#include <algorithm>
#include <charconv>
#include <tuple>

#include "PotentialConfigurations.h"
#include "SdpAttributeReader.h"
#include "base/ParseBuffer.h"
#include "sip/message/SdpContents.h"

namespace recon {
namespace {

using namespace sdpcontainer;
using resip::Data;

// Bytes: the names and values of the session's attributes, counted once for each medium.
constexpr std::size_t kMostForAllMedia = 256 * 1024;

AddressType toAddressType(resip::IpVersion version) {
    return version == resip::IpVersion::V4 ? AddressType::Ip4 : AddressType::Ip6;
}

/// "12.5"; 0 for what is no number.
double toDouble(const Data& text) {
    double value = 0;
    // On failure from_chars leaves `value` alone, so the 0 stays. It stops at the first character
    // that does not fit: "12.5x" gives 12.5, and as `fixed` takes no exponent, "1e3" gives 1.
    std::from_chars(text.begin(), text.end(), value, std::chars_format::fixed);
    return value;
}

std::vector<Data> toTexts(const std::vector<resip::SdpContact>& contacts) {
    std::vector<Data> texts;
    for (const auto& [address, text] : contacts) {
        // Without a text the address stands alone, so that no empty brackets follow it.
        texts.push_back(text.empty() ? address : address + " (" + text + ")");
    }
    return texts;
}

std::vector<SdpBandwidth> toBandwidths(const std::vector<resip::SdpBandwidth>& lines) {
    std::vector<SdpBandwidth> bandwidths;
    for (const auto& line : lines) {
        const auto type = fromWord<BandwidthType>(line.modifier);
        // Order and repeated types are kept. The value is copied as it is, so its unit still
        // depends on the type.
        if (type != BandwidthType::None) bandwidths.push_back({type, line.value});
    }
    return bandwidths;
}

/// RFC 3556: who gives no bandwidth to RTCP, neither for senders nor for receivers, wants none.
bool allowsRtcp(const std::vector<SdpBandwidth>& bandwidths, bool otherwise) {
    bool noSenders = false, noReceivers = false;
    for (const auto& [type, bandwidth] : bandwidths) {
        if (type != BandwidthType::RS && type != BandwidthType::RR) continue;
        // Bandwidth for either side switches RTCP on again, even if `otherwise` came in false.
        // That is how a medium overrides a session that wants none.
        if (bandwidth != 0) otherwise = true;
        (type == BandwidthType::RS ? noSenders : noReceivers) |= bandwidth == 0;
    }
    // Both zeros are needed to switch it off. RS:0 with RR:0 gives false; RS:0 alone gives
    // `otherwise`; RS:0 with RR:800 gives true.
    return otherwise && !(noSenders && noReceivers);
}

std::vector<SdpTime> toTimes(const std::vector<resip::SdpTime>& lines) {
    std::vector<SdpTime> times;
    for (const auto& line : lines) {
        // The reference holds through the inner loop, because only time.repeats grows there and
        // `times` does not.
        SdpTime& time = times.emplace_back(SdpTime{line.start, line.stop, {}});
        for (const auto& repeat : line.repeats) {
            time.repeats.push_back({static_cast<std::uint32_t>(repeat.interval),
                                    static_cast<std::uint32_t>(repeat.duration),
                                    {repeat.offsets.begin(), repeat.offsets.end()}});
        }
    }
    return times;
}

/// "ANAT 1 2"
std::vector<SdpGroup> toGroups(const std::vector<Data>& values) {
    std::vector<SdpGroup> groups;
    for (const Data& value : values) {
        resip::ParseBuffer in(value);
        SdpGroup group{fromWord<GroupSemantics>(in.skipTo(' ')), {}};
        // A group that ends right after its semantics names no media and is left out, as is one
        // whose semantics are unknown.
        if (in.eof() || group.semantics == GroupSemantics::None) continue;
        // Spaces are skipped before each test for the end, so doubled or trailing ones make no
        // empty mid. "ANAT 1  2 " gives "1" and "2".
        for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
            group.mids.emplace_back(in.skipTo(' '));
        }
        groups.push_back(std::move(group));
    }
    return groups;
}

std::vector<SdpCodec> toCodecs(const std::vector<resip::SdpCodec>& codecs, const Data& mediaName,
                               unsigned packetTime) {
    std::vector<SdpCodec> result;
    for (const auto& codec : codecs) {
        const Data& channels = codec.encodingParameters;
        // The packet time comes in milliseconds and is kept in microseconds: 20 becomes 20000. A
        // codec that names no channels has one.
        result.push_back({static_cast<unsigned>(codec.payloadType), mediaName, codec.name,
                          static_cast<unsigned>(codec.clockRate), packetTime * 1000,
                          channels.empty() ? 1 : channels.toUInt32(), codec.formatParameters});
    }
    return result;
}

/// A line with several ports uses every second one: those between are for RTCP.
std::vector<SdpConnection> toConnections(const resip::SdpMedium& medium) {
    const auto lines = medium.connections();
    // A count of 0 or less is taken as one port. The maximum comes before the cast, which would
    // make a huge number of a negative count.
    const auto portCount = static_cast<std::size_t>(std::max(medium.portCount, 1));
    std::vector<SdpConnection> connections;
    const auto add = [&](const resip::SdpConnection& line, std::size_t place) {
        connections.push_back({NetworkType::In, toAddressType(line.ipVersion), line.address,
                               static_cast<unsigned>(medium.port + 2 * place),
                               static_cast<unsigned>(line.ttl)});
    };
    for (std::size_t i = 0; i < lines.size(); ++i) {
        // With as many lines as ports they go in pairs: port 5000, two ports and two lines give
        // 5000 for the first and 5002 for the second.
        if (lines.size() == portCount) {
            add(lines[i], i);
        } else {
            // Otherwise each line gets all the ports: one line with three ports from 5000 on gives
            // 5000, 5002 and 5004.
            for (std::size_t k = 0; k < portCount; ++k) add(lines[i], k);
        }
    }
    return connections;
}

std::vector<SdpConnection> toRtcpConnections(const resip::SdpMedium& medium,
                                             const std::vector<SdpConnection>& connections) {
    // The attribute describes a single address, so it is used just where there is a single
    // connection, which also supplies what the value leaves out.
    if (connections.size() == 1 && medium.exists("rtcp")) {
        return {readRtcp(medium.getFirstValue("rtcp"), connections[0])};
    }
    std::vector<SdpConnection> rtcp = connections;
    // By default RTCP has the port after that of RTP, 5001 for 5000. This fits the steps of two in
    // toConnections(), which leave that port free.
    for (SdpConnection& connection : rtcp) ++connection.port;
    return rtcp;
}

EncryptionMethod toEncryptionMethod(resip::SdpEncryption::Method method) {
    using Method = resip::SdpEncryption::Method;
    // The values are matched by name, so the two enums need not have the same order. With no
    // default, a compiler can warn when Method gains a value.
    switch (method) {
        case Method::Prompt:
            return EncryptionMethod::Prompt;
        case Method::Clear:
            return EncryptionMethod::Clear;
        case Method::Base64:
            return EncryptionMethod::Base64;
        case Method::Uri:
            return EncryptionMethod::Uri;
        case Method::None:
            break;
    }
    return EncryptionMethod::None;
}

Direction readDirection(const resip::SdpMedium& medium) {
    using enum Direction;
    constexpr std::pair<const char*, Direction> directions[] = {{"sendrecv", SendRecv},
                                                                {"sendonly", SendOnly},
                                                                {"recvonly", RecvOnly},
                                                                {"inactive", Inactive}};
    // What the medium says itself goes first. If the session says sendonly and the medium
    // recvonly, a single pass with exists() would meet sendonly earlier in the table and return
    // the wrong one. Where one level has several, the order of the table decides.
    for (const auto& [name, direction] : directions) {
        if (medium.existsOwn(name)) return direction;
    }
    for (const auto& [name, direction] : directions) {
        if (medium.exists(name)) return direction;
    }
    // SDP takes sendrecv where no direction is given.
    return SendRecv;
}

/// A name that is known, and what follows it: "sha-256 AA:BB".
template <typename Enum>
std::pair<Enum, Data> readNamed(std::string_view value) {
    resip::ParseBuffer in(value);
    const auto name = fromWord<Enum>(in.skipTo(' '));
    in.skipWhile(" ");
    // The data are dropped together with an unknown name, so a caller never gets data without
    // knowing their kind. What follows the second word is ignored.
    if (name == Enum::None) return {};
    return {name, in.skipTo(' ')};
}

/// A peer may give one for each hash that it knows: RFC 8122 5. Some write it in lower case.
void readFingerprint(const resip::SdpMedium& medium, SdpMediaLine& line) {
    for (const Data& value : medium.getValues("fingerprint")) {
        auto [hash, fingerprint] = readNamed<FingerprintHash>(value);
        const bool isBetter = hash == FingerprintHash::Sha256;
        // The first known hash is kept until a SHA-256 one replaces it and ends the search. From
        // sha-1, sha-512 and sha-256 the last is taken; without it, sha-1 stays.
        if (line.fingerprintHash != FingerprintHash::None && !isBetter) continue;
        line.fingerprintHash = hash;
        // One case for all lets later code compare fingerprints as plain text.
        line.fingerprint = fingerprint.toUpper();
        if (isBetter) return;
    }
}

/// Every value of an attribute, unless it names something unknown.
template <typename Value, typename Read>
std::vector<Value> readAll(const resip::SdpMedium& medium, std::string_view name, Read read) {
    std::vector<Value> values;
    for (const Data& text : medium.getValues(name)) {
        // A reader may return an optional or a plain value. The plain one converts to an optional
        // that is filled, so each of its values is kept.
        if (std::optional<Value> value = read(text)) values.push_back(std::move(*value));
    }
    return values;
}

/// Each medium has what the session says for all. That must not make much work of a small message.
void refuseMultiplied(const resip::SdpSession& session) {
    std::size_t bytes = 0;
    for (const auto& [name, value] : session.attributes()) bytes += name.size() + value.size();
    // With 1000 bytes of attributes 262 media pass, for 262000 is below 262144, and 263 are
    // refused. Exactly the limit still passes.
    if (bytes * session.media().size() > kMostForAllMedia) {
        throw resip::ParseException("the session says too much for so many media");
    }
}

SdpMediaLine convertMediaLine(const resip::SdpMedium& medium,
                              const resip::SdpEncryption& sessionKey, bool rtcpEnabled) {
    const auto text = [&](std::string_view name) { return medium.getFirstValue(name); };
    const auto number = [&](std::string_view name) { return text(name).toUInt32(); };

    SdpMediaLine line;
    line.mediaType = fromWord<MediaType>(medium.name);
    line.mediaTypeText = medium.name;
    // The text is kept as well, because an unlisted protocol leaves nothing but Unknown here.
    line.protocol = fromWord<TransportProtocol>(medium.protocol);
    line.protocolText = medium.protocol;
    line.packetTime = number("ptime");
    // The codecs need a packet time even if none is said: they get 20000 microseconds without
    // ptime and 30000 with ptime 30. Only the codecs get this default.
    line.codecs =
        toCodecs(medium.codecs, medium.name, medium.exists("ptime") ? line.packetTime : 20);
    line.title = medium.information;

    line.bandwidths = toBandwidths(medium.bandwidths);
    line.connections = toConnections(medium);
    // The medium's own RS and RR go before the session's answer. An empty list afterwards means
    // that there is no RTCP.
    if (allowsRtcp(line.bandwidths, rtcpEnabled)) {
        line.rtcpConnections = toRtcpConnections(medium, line.connections);
    }
    line.direction = readDirection(medium);

    line.maxPacketTime = number("maxptime");
    line.maxPacketRate = toDouble(text("maxprate"));
    line.orientation = fromWord<Orientation>(text("orient"));
    line.descriptionLanguage = text("sdplang");
    line.language = text("lang");
    line.frameRate = number("framerate");
    line.quality = number("quality");
    line.label = text("label");
    line.mid = text("mid");
    // This does not change the RTCP connections filled above; who uses them must look at this
    // flag, too.
    line.rtcpMux = medium.exists("rtcp-mux");
    line.rtcpFeedback = readAll<SdpRtcpFeedback>(medium, "rtcp-fb", readRtcpFeedback);
    line.headerExtensions = readAll<SdpHeaderExtension>(medium, "extmap", readHeaderExtension);
    line.ssrcs = readAll<SdpSsrcAttribute>(medium, "ssrc", readSsrc);

    // Method and key come from the same place, so a medium's method is never combined with the
    // session's key.
    const auto& key = medium.encryption.method == resip::SdpEncryption::Method::None
                          ? sessionKey
                          : medium.encryption;
    line.encryptionMethod = toEncryptionMethod(key.method);
    line.encryptionKey = key.key;
    line.tcpSetup = fromWord<TcpSetup>(text("setup"));
    line.tcpConnection = fromWord<TcpConnection>(text("connection"));
    line.cryptos = readAll<SdpCrypto>(medium, "crypto", readCrypto);
    readFingerprint(medium, line);
    // Both fields are set at once, from the first key-mgmt value, and stay empty together when its
    // protocol is unknown.
    std::tie(line.keyManagementProtocol, line.keyManagementData) =
        readNamed<KeyManagementProtocol>(text("key-mgmt"));

    using Read = std::optional<SdpPrecondition> (*)(std::string_view);
    const Read readCurrent = readPrecondition;
    line.currentPreconditions = readAll<SdpPrecondition>(medium, "curr", readCurrent);
    line.confirmedPreconditions = readAll<SdpPrecondition>(medium, "conf", readCurrent);
    line.desiredPreconditions =
        readAll<SdpDesiredPrecondition>(medium, "des", readDesiredPrecondition);

    line.iceUfrag = text("ice-ufrag");
    line.icePwd = text("ice-pwd");
    for (const Data& value : medium.getValues("remote-candidates")) {
        const auto candidates = readRemoteCandidates(value);
        // There may be several such attributes; their entries are joined in the order of the
        // message.
        line.remoteCandidates.insert(line.remoteCandidates.end(), candidates.begin(),
                                     candidates.end());
    }
    // All candidates are read before the first is added. The loop keeps the temporary vector
    // alive, so its elements can be moved from.
    for (auto& candidate : readAll<SdpCandidate>(medium, "candidate", readCandidate)) {
        line.addCandidate(std::move(candidate));
    }
    return line;
}

}  // namespace

Sdp SdpBodyConverter::convert(const resip::SdpContents& body) {
    const resip::SdpSession& session = body.session();
    // This has to come before the media are converted, since the work it bounds is done there.
    refuseMultiplied(session);
    const auto text = [&](std::string_view name) { return session.getFirstValue(name); };

    Sdp sdp;
    sdp.version = session.version;
    const resip::SdpOrigin& origin = session.origin;
    sdp.originator = {origin.user,
                      origin.sessionId,
                      origin.version,
                      NetworkType::In,
                      toAddressType(origin.ipVersion),
                      origin.address};
    sdp.name = session.name;
    sdp.information = session.information;
    sdp.uri = session.uri;
    sdp.emails = toTexts(session.emails);
    sdp.phones = toTexts(session.phones);
    sdp.bandwidths = toBandwidths(session.bandwidths);
    sdp.times = toTimes(session.times);
    for (const auto& zone : session.zones) sdp.timeZones.push_back({zone.time, zone.offset});

    sdp.category = text("cat");
    sdp.keywords = text("keywds");
    sdp.tool = text("tool");
    sdp.charset = text("charset");
    sdp.language = text("lang");
    sdp.descriptionLanguage = text("sdplang");
    sdp.conferenceType = fromWord<ConferenceType>(text("type"));
    sdp.maxPacketRate = toDouble(text("maxprate"));
    sdp.icePassive = session.exists("ice-passive");
    sdp.iceLite = session.exists("ice-lite");
    sdp.groups = toGroups(session.getValues("group"));

    // True unless the session gives zero to both RS and RR. It is only the starting point for each
    // medium.
    const bool rtcpEnabled = allowsRtcp(sdp.bandwidths, true);
    for (const resip::SdpMedium& medium : session.media()) {
        // What a peer could do instead is not offered to anybody, but it must not be nonsense.
        if (const auto couldBe = withNamedCapabilities(medium)) {
            // The result is dropped: the call is made for its ParseException, which refuses the
            // whole description.
            convertMediaLine(*couldBe, session.encryption, rtcpEnabled);
        }
        sdp.mediaLines.push_back(convertMediaLine(medium, session.encryption, rtcpEnabled));
    }
    return sdp;
}

std::vector<SdpCodec> toSdpCodecList(const std::vector<resip::SdpCodec>& codecs,
                                     const Data& mediaName) {
    // The same 20 ms that convertMediaLine() takes for a line without ptime.
    return toCodecs(codecs, mediaName, 20);
}

}  // namespace recon
