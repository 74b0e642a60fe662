/*
 * Turns a session into text by appending line after line to one string. write() makes a writer for
 * a single call, session() emits the session's own lines and then calls medium() for each medium.
 * All output goes through line(), which adds the type and the line end and checks the text. The
 * order of the calls is the order of the output, and it matters: what follows an m= line belongs
 * to that medium.
 */
#include "SdpWriter.h"

#include <algorithm>

#include "Characters.h"

namespace resip {
namespace {

std::string_view addressType(IpVersion version) {
    return version == IpVersion::V6 ? "IN IP6 " : "IN IP4 ";
}

/// Blanks separate the fields of the line.
std::string oneWord(std::string_view text) {
    // An empty text becomes "-" and "my phone" becomes "my_phone", so the number of fields stays
    // the same.
    std::string word(text.empty() ? "-" : text);
    std::replace(word.begin(), word.end(), ' ', '_');
    return word;
}

void append(std::string& out, std::string_view text) {
    out += text;
}
// Without this overload a char would match the integral template, and ' ' would come out as 32.
void append(std::string& out, char c) {
    out += c;
}
template <std::integral Number>
void append(std::string& out, Number number) {
    out += std::to_string(number);
}

}  // namespace

template <typename... Texts>
void SdpWriter::line(char type, const Texts&... texts) {
    const std::size_t start = mOut.size();
    mOut += type;
    mOut += '=';
    (append(mOut, texts), ...);
    // Checked before the line end is added, since \r and \n are themselves refused. Starting at
    // this line leaves out the earlier ones, which already have theirs.
    refuse("\r\n\0", std::string_view(mOut).substr(start));
    mOut += "\r\n";
}

void SdpWriter::optional(char type, std::string_view text) {
    if (!text.empty()) line(type, text);
}

std::string SdpWriter::write(const SdpSession& session) {
    SdpWriter writer;
    writer.session(session);
    return std::move(writer.mOut);
}

void SdpWriter::session(const SdpSession& session) {
    const SdpOrigin& origin = session.origin;
    line('v', session.version);
    line('o', oneWord(origin.user), ' ', origin.sessionId, ' ', origin.version, ' ',
         addressType(origin.ipVersion), origin.address.empty() ? "0.0.0.0" : origin.address);
    line('s', session.name.empty() ? "-" : session.name);
    optional('i', session.information);
    optional('u', session.uri);
    for (const auto& [type, contacts] : {std::pair('e', &session.emails), {'p', &session.phones}}) {
        for (const SdpContact& contact : *contacts) {
            if (contact.text.empty()) {
                line(type, contact.address);
            } else {
                // This form is used even when the contact was read as "text <address>".
                line(type, contact.address, " (", contact.text, ")");
            }
        }
    }
    if (!session.connection().address.empty()) connection(session.connection());
    bandwidths(session.bandwidths);
    if (session.times.empty()) time({});
    for (const SdpTime& one : session.times) time(one);
    if (!session.zones.empty()) {
        std::string zones;
        for (const SdpZone& zone : session.zones) {
            if (!zones.empty()) zones += ' ';
            // Offsets go out in plain seconds: {100, -3600} and {200, 0} give "100 -3600 200 0".
            zones += std::to_string(zone.time) + ' ' + std::to_string(zone.offset);
        }
        line('z', zones);
    }
    encryption(session.encryption);
    attributes(session.attributes());
    for (const SdpMedium& one : session.media()) medium(one);
}

void SdpWriter::medium(const SdpMedium& medium) {
    std::string formats;
    for (const SdpCodec& codec : medium.codecs) {
        formats.append(" ").append(std::to_string(codec.payloadType));
    }
    // Codecs come first, so formats read as "0 t38 8" are written back as "0 8 t38".
    for (const Data& format : medium.formats) formats.append(" ").append(format);
    const std::string count = medium.portCount > 1 ? "/" + std::to_string(medium.portCount) : "";
    line('m', medium.name, ' ', medium.port, count, ' ', medium.protocol, formats);

    optional('i', medium.information);
    // Only its own: connections() would repeat that of the session in each medium without one.
    for (const SdpConnection& one : medium.ownConnections()) connection(one);
    bandwidths(medium.bandwidths);
    encryption(medium.encryption);
    for (const SdpCodec& one : medium.codecs) codec(one, medium.alwaysWriteRtpmap);
    attributes(medium.ownAttributes());
}

void SdpWriter::codec(const SdpCodec& codec, bool withRtpmap) {
    if (withRtpmap || codec.needsRtpmap()) {
        // Type 96 with "opus", 48000 and "2" gives "96 opus/48000/2"; without channels the second
        // slash goes too.
        const std::string_view slash = codec.encodingParameters.empty() ? "" : "/";
        line('a', "rtpmap:", codec.payloadType, ' ', codec.name, '/', codec.clockRate, slash,
             codec.encodingParameters);
    }
    if (!codec.formatParameters.empty()) {
        line('a', "fmtp:", codec.payloadType, ' ', codec.formatParameters);
    }
}

void SdpWriter::connection(const SdpConnection& connection) {
    std::string suffix;
    // Three IPv4 addresses with a time-to-live of 127 give "/127/3". With 0 it is "/0/3", because
    // a lone "/3" would be read as the time-to-live.
    const bool several = connection.addressCount > 1;
    // In front of a count IPv4 always has a time-to-live, IPv6 never has one.
    if (connection.ttl || (several && connection.ipVersion == IpVersion::V4))
        suffix += "/" + std::to_string(connection.ttl);
    if (several) suffix += "/" + std::to_string(connection.addressCount);
    line('c', addressType(connection.ipVersion), connection.address, suffix);
}

void SdpWriter::bandwidths(const std::vector<SdpBandwidth>& bandwidths) {
    for (const SdpBandwidth& one : bandwidths) line('b', one.modifier, ':', one.value);
}

void SdpWriter::time(const SdpTime& time) {
    line('t', time.start, ' ', time.stop);
    // These follow their own t= at once, because SdpReader adds an r= to the last t= before it.
    for (const SdpTime::Repeat& repeat : time.repeats) {
        std::string offsets;
        for (const std::int64_t offset : repeat.offsets) offsets += ' ' + std::to_string(offset);
        line('r', repeat.interval, ' ', repeat.duration, offsets);
    }
}

void SdpWriter::encryption(const SdpEncryption& encryption) {
    switch (encryption.method) {
        case SdpEncryption::Method::None:
            // SdpReader also gives None for a method it does not know, so such a line is not
            // written back.
            return;
        case SdpEncryption::Method::Prompt:
            return line('k', "prompt");
        case SdpEncryption::Method::Clear:
            return line('k', "clear:", encryption.key);
        case SdpEncryption::Method::Base64:
            return line('k', "base64:", encryption.key);
        case SdpEncryption::Method::Uri:
            return line('k', "uri:", encryption.key);
    }
}

void SdpWriter::attributes(const SdpAttributes& attributes) {
    for (const auto& [name, value] : attributes) {
        // A flag has no colon. SdpReader stores "x:" and "x" alike, so both come out as "x".
        line('a', name, value.empty() ? "" : ":", value);
    }
}

}  // namespace resip
