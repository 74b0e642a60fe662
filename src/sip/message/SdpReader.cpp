/*
 * Takes a session description apart line by line and builds an SdpSession. read() cuts the text
 * into lines and hands each to line(), which sends it to the session or, once an m= has been seen,
 * to the current medium. The formats of an m= line wait in mFormats until the next m= or the end,
 * because the a=rtpmap and a=fmtp that explain them come later; finishMedium() then turns them
 * into codecs. These formats are views into the text given to read(), so they must not outlive
 * that call. Session-wide values gather in mDefaults and reach the media at the very end.
 */
#include "SdpReader.h"

#include <algorithm>

#include "Characters.h"
#include "base/ParseBuffer.h"

namespace resip {
namespace {

constexpr std::size_t kMostMedia = 64;
constexpr std::size_t kMostFormats = 64;
constexpr std::size_t kMostOfAKind = 256;
constexpr int kMostAddresses = 16;
constexpr int kHighestPort = 65535;
constexpr int kHighestPayloadType = 127;

template <typename Value>
void add(std::vector<Value>& values, Value value, std::size_t most = kMostOfAKind) {
    // Checked before the push, so a vector never grows past the limit.
    if (values.size() == most) throw ParseException("too many lines of one kind");
    values.push_back(std::move(value));
}

/// The next word of a line; "" at its end.
std::string_view word(ParseBuffer& in) {
    in.skipWhile(" \t");
    return in.skipToAny(" \t");
}

/// Takes the last word off a line.
std::string_view lastWord(std::string_view& line) {
    while (line.ends_with(' ')) line.remove_suffix(1);
    // Without a blank rfind() gives npos, and npos + 1 is 0, so the whole rest is the word. An
    // empty line gives "".
    const std::string_view word = line.substr(line.rfind(' ') + 1);
    line.remove_suffix(word.size());
    return word;
}

/// None: 0. Too large: the largest.
std::uint64_t number(std::string_view text) {
    return Data(text).toUInt64();
}

/// "7d", "-1h", "3600"
std::int64_t seconds(std::string_view text) {
    // About 1.1e12. Capped before the unit is applied, a value times 86400 is at most about 9.5e16
    // and still fits into 64 bits; the second cap brings it back to this limit. "7d" gives 604800
    // and "-1h" gives -3600.
    constexpr std::int64_t most = std::int64_t{1} << 40;
    const bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    auto value = static_cast<std::int64_t>(std::min<std::uint64_t>(number(text), most));
    if (text.ends_with('d')) value *= 24 * 60 * 60;
    if (text.ends_with('h')) value *= 60 * 60;
    if (text.ends_with('m')) value *= 60;
    value = std::min(value, most);
    return negative ? -value : value;
}

int limited(ParseBuffer& in, int least, int most) {
    const int value = in.readInt();
    if (value < least || value > most) throw ParseException("a number out of its range");
    return value;
}

IpVersion ipVersion(std::string_view type) {
    return equalsNoCase(type, "IP6") ? IpVersion::V6 : IpVersion::V4;
}

/// The user name is all that is left in front: some devices have blanks in it.
SdpOrigin origin(std::string_view line) {
    SdpOrigin origin;
    // Taken from the right, "my phone 12 3 IN IP4 host" gives host, IP4, IN, 3 and 12, and "my
    // phone" is left.
    origin.address = lastWord(line);
    origin.ipVersion = ipVersion(lastWord(line));
    if (lastWord(line) != "IN") throw ParseException("an o= line of another network");
    origin.version = number(lastWord(line));
    const std::string_view sessionId = lastWord(line);
    // A line with too few fields has run out here at the latest. The text is tested because
    // number() would make a plain 0 of it.
    if (sessionId.empty()) throw ParseException("an o= line that is too short");
    origin.sessionId = number(sessionId);
    while (line.ends_with(' ')) line.remove_suffix(1);
    if (!line.empty()) origin.user = line;
    return origin;
}

/// IN IP4 224.2.1.1/127/3, IN IP6 ff15::101/3
SdpConnection connection(ParseBuffer in) {
    SdpConnection connection;
    word(in);
    connection.ipVersion = ipVersion(word(in));
    in.skipWhile(" \t");
    connection.address = in.skipToAny("/ \t");
    if (connection.address.empty()) throw ParseException("a c= line without an address");
    // The first number depends on the version: "/127/3" after IPv4 is a time-to-live of 127 and 3
    // addresses, "/3" after IPv6 is 3 addresses.
    if (connection.ipVersion == IpVersion::V4 && in.skipIf('/'))
        connection.ttl = limited(in, 0, 255);
    if (in.skipIf('/')) connection.addressCount = limited(in, 1, kMostAddresses);
    return connection;
}

SdpBandwidth bandwidth(ParseBuffer in) {
    SdpBandwidth bandwidth;
    bandwidth.modifier = in.skipTo(':');
    in.skipIf(':');
    bandwidth.value = Data(in.rest()).toUInt32();
    return bandwidth;
}

SdpTime::Repeat repeat(ParseBuffer in) {
    SdpTime::Repeat repeat;
    repeat.interval = seconds(word(in));
    repeat.duration = seconds(word(in));
    for (auto offset = word(in); !offset.empty(); offset = word(in)) {
        add(repeat.offsets, seconds(offset));
    }
    return repeat;
}

SdpEncryption encryption(ParseBuffer in) {
    using Method = SdpEncryption::Method;
    const std::string_view name = in.skipTo(':');
    in.skipIf(':');
    const Method method = name == "prompt"   ? Method::Prompt
                          : name == "clear"  ? Method::Clear
                          : name == "base64" ? Method::Base64
                          : name == "uri"    ? Method::Uri
                                             : Method::None;
    return {method, in.rest()};
}

/// "address (text)" or "text <address>"
SdpContact contact(ParseBuffer in) {
    const std::string_view first = in.skipToAny("(<");
    // With neither bracket the whole line is the address and the text stays empty.
    const bool addressFirst = !in.at('<');
    if (!in.eof()) in.skipOne();
    std::string_view front = first;
    while (front.ends_with(' ')) front.remove_suffix(1);
    const std::string_view inside = in.skipToAny(")>");
    return addressFirst ? SdpContact{front, inside} : SdpContact{inside, front};
}

/// What a payload type means, with an rtpmap like "PCMU/8000", "opus/48000/2" or without one. It
/// has no name when nobody says that.
SdpCodec codec(std::string_view format, std::string_view rtpmap) {
    const int payloadType = Data(format).toInt();
    const bool inRange = payloadType >= 0 && payloadType <= kHighestPayloadType;
    // Only the plain decimal form passes: "08" gives 8, which is written "8" and differs, so it
    // stays a mere format like "t38".
    if (!inRange || Data(payloadType) != format) return {};
    ParseBuffer in(rtpmap);
    SdpCodec codec{in.skipTo('/'), payloadType};
    in.skipIf('/');
    codec.clockRate = Data(in.skipToAny("/ ")).toInt();
    if (in.skipIf('/')) codec.encodingParameters = in.skipToAny(" ");
    // An rtpmap without a name or a usable clock rate gives way to the fixed meaning. For 96 there
    // is none, so the result has no name.
    if (!codec.name.empty() && codec.clockRate > 0) return codec;
    return SdpCodec::ofStaticType(payloadType);
}

}  // namespace

SdpSession SdpReader::read(std::string_view text) {
    if (!text.starts_with("v=")) throw ParseException("a session description starts with v=");
    SdpReader reader;
    ParseBuffer in(text);
    while (!in.eof()) {
        std::string_view line = in.skipTo('\n');
        in.skipIf('\n');
        // Lines may end in \r\n or in \n alone. The \r has to go before the check, which would
        // refuse it.
        if (line.ends_with('\r')) line.remove_suffix(1);
        refuse("\r\0", line);
        if (line.size() > 1 && line[1] == '=') reader.line(line[0], line.substr(2));
    }
    reader.finishMedium();
    // medium() lets up to 1000 pass, because a later m= may still be of another kind. Only here
    // are all names known, and a single one that is not "message" lowers the limit to 64.
    const auto& media = reader.mSession.media();
    if (media.size() > kMostMedia && std::any_of(media.begin(), media.end(), [](const auto& one) {
            return one.name != "message";
        })) {
        throw ParseException("too many media");
    }
    // origin() throws unless it found all fields, so an empty address means that no such line was
    // read.
    if (reader.mSession.origin.address.empty()) throw ParseException("no o= line");
    // Replaces the empty defaults that addMedium() gave to each medium.
    reader.mSession.setDefaults(std::move(reader.mDefaults));
    return std::move(reader.mSession);
}

void SdpReader::line(char type, std::string_view value) {
    const ParseBuffer in(value);
    switch (type) {
        case 'm':
            return medium(value);
        case 'a':
            return attribute(value);
        case 'i':
            (mInMedium ? mMedium.information : mSession.information) = value;
            return;
        case 'b':
            return add(mInMedium ? mMedium.bandwidths : mSession.bandwidths, bandwidth(in));
        case 'k':
            (mInMedium ? mMedium.encryption : mSession.encryption) = encryption(in);
            return;
        case 'c':
            if (!mInMedium) {
                // A later c= of the session replaces the earlier one, while those of a medium add
                // up.
                mDefaults.connection = connection(in);
            } else if (mMedium.ownConnections().size() == kMostAddresses) {
                throw ParseException("too many connections");
            } else {
                mMedium.addConnection(connection(in));
            }
            return;
        default:
            // After the first m= the types that only a session has are dropped.
            if (!mInMedium) sessionLine(type, value);
    }
}

void SdpReader::sessionLine(char type, std::string_view value) {
    ParseBuffer in(value);
    switch (type) {
        case 'v':
            mSession.version = Data(value).toInt();
            return;
        case 'o':
            mSession.origin = origin(value);
            return;
        case 's':
            mSession.name = value;
            return;
        case 'u':
            mSession.uri = value;
            return;
        case 'e':
            return add(mSession.emails, contact(in));
        case 'p':
            return add(mSession.phones, contact(in));
        case 't': {
            const std::uint64_t start = number(word(in));
            return add(mSession.times, {start, number(word(in)), {}});
        }
        case 'r':
            // An r= belongs to the last t= before it; without one it is dropped.
            if (!mSession.times.empty()) add(mSession.times.back().repeats, repeat(in));
            return;
        case 'z':
            for (auto time = word(in); !time.empty(); time = word(in)) {
                // Times and offsets alternate: "100 -1h 200 0" gives {100, -3600} and {200, 0}. A
                // missing last offset counts as 0.
                add(mSession.zones, {number(time), seconds(word(in))});
            }
            return;
        default:
            return;
    }
}

/// audio 49170/2 RTP/AVP 0 8 101
void SdpReader::medium(std::string_view value) {
    // Has to come first: it still needs the formats and the medium of the previous m=.
    finishMedium();
    if (mSession.media().size() == kMostMessageMedia) throw ParseException("too many media");
    ParseBuffer in(value);
    mInMedium = true;
    mMedium = {};
    mMedium.name = word(in);
    in.skipWhile(" \t");
    mMedium.port = limited(in, 0, kHighestPort);
    if (in.skipIf('/')) mMedium.portCount = limited(in, 1, kMostAddresses);
    mMedium.protocol = word(in);
    if (mMedium.protocol.empty()) throw ParseException("an m= line that is too short");
    for (auto format = word(in); !format.empty(); format = word(in)) {
        add(mFormats, {format, {}, {}}, kMostFormats);
    }
}

void SdpReader::finishMedium() {
    if (!mInMedium) return;
    for (const Format& format : mFormats) {
        SdpCodec known = codec(format.text, format.rtpmap);
        if (!known.name.empty()) {
            known.formatParameters = format.fmtp;
            // Type 0 with "PCMU/8000" did not need its rtpmap but had one, so the writer is told
            // to keep such lines. The parameters must be set before this, since they alone make
            // needsRtpmap() true.
            if (!format.rtpmap.empty() && !known.needsRtpmap()) mMedium.alwaysWriteRtpmap = true;
            mMedium.codecs.push_back(std::move(known));
            continue;
        }
        mMedium.formats.push_back(format.text);
        // What was said of an unexplained format goes back among the attributes, with the format
        // in front again as in the line that was read.
        const Data start = format.text + Data(" ");
        if (!format.rtpmap.empty()) mMedium.addAttribute("rtpmap", start + format.rtpmap);
        if (!format.fmtp.empty()) mMedium.addAttribute("fmtp", start + format.fmtp);
    }
    mFormats.clear();
    mSession.addMedium(std::move(mMedium));
}

void SdpReader::attribute(std::string_view value) {
    ParseBuffer in(value);
    const std::string_view name = in.skipTo(':');
    in.skipIf(':');
    // Above the first m= there are no formats yet, so an a=rtpmap there is kept as an ordinary
    // session attribute.
    if (mInMedium && formatAttribute(name, in.rest())) return;
    const SdpAttributes& present = mInMedium ? mMedium.ownAttributes() : mDefaults.attributes;
    if (present.size() == kMostOfAKind) throw ParseException("too many attributes");
    if (mInMedium) {
        mMedium.addAttribute(name, in.rest());
    } else {
        mDefaults.attributes.add(name, in.rest());
    }
}

/// Keeps what is said of a format of this medium.
bool SdpReader::formatAttribute(std::string_view name, std::string_view value) {
    if (name != "rtpmap" && name != "fmtp") return false;
    ParseBuffer in(value);
    const std::string_view text = word(in);
    in.skipWhile(" \t");
    const auto format = std::find_if(mFormats.begin(), mFormats.end(),
                                     [&](const Format& one) { return one.text == text; });
    // It names no format of the m= line, so the caller keeps it as an ordinary attribute.
    if (format == mFormats.end()) return false;
    std::string_view& said = name == "fmtp" ? format->fmtp : format->rtpmap;
    // The first one with text counts. A repeated one is dropped but still reported as taken, so it
    // does not end up among the attributes.
    if (said.empty()) said = in.rest();
    return true;
}

}  // namespace resip
