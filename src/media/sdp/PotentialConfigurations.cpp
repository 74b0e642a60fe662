/*
 * Turns the capabilities that a medium names in its first a=pcfg into plain attributes. The
 * transports of a=tcap and the attributes of a=acap are collected by number first; then the
 * options of a=pcfg are read against them, and the named attributes are added to a copy of the
 * medium.
 */
#include "PotentialConfigurations.h"

#include <cstdint>
#include <map>
#include <set>

#include "base/ParseBuffer.h"

namespace sdpcontainer {
namespace {

using resip::ParseBuffer;

/// "1 RTP/SAVP UDP/TLS/RTP/SAVP": the first has the number 1, the second 2.
std::set<std::int64_t> readTransports(const resip::SdpMedium& medium) {
    std::set<std::int64_t> transports;
    for (const auto& value : medium.getValues("tcap")) {
        ParseBuffer in(value);
        std::int64_t number = in.readInt();
        for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
            in.skipTo(' ');
            // Counted in 64 bits, since a first number near the largest int would overflow an int
            // after a few words.
            transports.insert(number++);
        }
    }
    return transports;
}

/// "1 crypto:1 AES_CM_128_HMAC_SHA1_80 inline:..."
std::map<int, resip::SdpAttributes::Attribute> readAttributes(const resip::SdpMedium& medium) {
    std::map<int, resip::SdpAttributes::Attribute> attributes;
    for (const auto& value : medium.getValues("acap")) {
        ParseBuffer in(value);
        const int number = in.readInt();
        in.skipOne(' ');
        const std::string_view name = in.skipTo(':');
        // The colon is optional: an attribute without a value ends with its name and gets an empty
        // value. Of two with the same number the later one stays.
        in.skipIf(':');
        attributes[number] = {name, in.rest()};
    }
    return attributes;
}

/// "1|2": whether one of them is there.
bool hasTransport(ParseBuffer& in, const std::set<std::int64_t>& transports) {
    bool found = false;
    do {
        // Every number is read even after a hit, so that the buffer stands behind the whole list.
        found |= transports.contains(in.readInt());
    } while (in.skipIf('|'));
    return found;
}

/// "-m:1,2,[3]|4": sets of attributes, of which one is chosen. Here they count together.
std::set<int> readAttributeNumbers(ParseBuffer& in) {
    // What precedes the colon is passed over and has no effect: the medium keeps the attributes it
    // has.
    if (in.at('-')) {
        in.skipTo(':');
        in.skipOne(':');
    }
    std::set<int> numbers;
    while (!in.eof() && !in.at(' ')) {
        // Each round takes either a run of separators or one number, so "1,2,[3]|4" gives 1, 2, 3
        // and 4. The set keeps a number named twice from adding its attribute twice.
        if (in.skipWhile("|,[]").empty()) numbers.insert(in.readInt());
    }
    return numbers;
}

}  // namespace

std::optional<resip::SdpMedium> withNamedCapabilities(const resip::SdpMedium& medium) {
    if (!medium.exists("pcfg")) return std::nullopt;
    const auto transports = readTransports(medium);
    const auto attributes = readAttributes(medium);

    bool isPossible = true;
    std::set<int> named;
    const resip::Data value = medium.getFirstValue("pcfg");
    ParseBuffer in(value);
    in.readInt();
    for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
        const std::string_view option = in.skipToAny("= ");
        if (option == "t" || option == "a") in.skipOne('=');
        if (option == "t") isPossible = hasTransport(in, transports);
        if (option == "a") named = readAttributeNumbers(in);
        // Passes over options other than t and a. Without a t option isPossible stays true.
        in.skipTo(' ');
    }
    if (!isPossible) return std::nullopt;
    resip::SdpMedium all = medium;
    for (const int number : named) {
        const auto found = attributes.find(number);
        // A number that no a=acap defines is left out without failing the whole.
        if (found != attributes.end()) all.addAttribute(found->second.name, found->second.value);
    }
    return all;
}

}  // namespace sdpcontainer
