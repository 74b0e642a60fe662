#include "PotentialConfigurations.h"

#include <map>
#include <utility>

#include "SdpKeywords.h"
#include "base/ParseBuffer.h"

namespace sdpcontainer {
namespace {

using resip::ParseBuffer;

constexpr std::size_t kMostConfigurations = 64;

using Numbers = std::vector<int>;

/// "1 RTP/SAVP UDP/TLS/RTP/SAVP": the first has the number 1, the second 2.
std::map<int, TransportProtocol> readTransports(const resip::SdpMedium& medium) {
    std::map<int, TransportProtocol> transports;
    for (const auto& value : medium.getValues("tcap")) {
        ParseBuffer in(value);
        int number = in.readInt();
        for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
            transports[number++] = fromWord<TransportProtocol>(in.skipTo(' '));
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
        in.skipIf(':');
        attributes[number] = {name, in.rest()};
    }
    return attributes;
}

/// "1|2"
Numbers readTransportOption(ParseBuffer& in) {
    Numbers numbers;
    do {
        numbers.push_back(in.readInt());
    } while (in.skipIf('|'));
    return numbers;
}

/// "-m:1,2,[3]|4": sets of attributes, of which one is chosen.
std::vector<Numbers> readAttributeOption(ParseBuffer& in) {
    if (in.at('-')) {
        in.skipTo(':');
        in.skipOne(':');
    }
    std::vector<Numbers> alternatives(1);
    while (!in.eof() && !in.at(' ')) {
        if (in.skipIf('|')) {
            alternatives.emplace_back();
        } else if (!in.skipIf(',') && !in.skipIf('[') && !in.skipIf(']')) {
            alternatives.back().push_back(in.readInt());
        }
    }
    return alternatives;
}

}  // namespace

std::vector<resip::SdpMedium> readPotentialConfigurations(const resip::SdpMedium& medium) {
    std::vector<resip::SdpMedium> configurations;
    if (!medium.exists("pcfg")) return configurations;
    const auto transports = readTransports(medium);
    const auto attributes = readAttributes(medium);

    Numbers transportNumbers;
    std::vector<Numbers> attributeSets;
    const resip::Data value = medium.getFirstValue("pcfg");
    ParseBuffer in(value);
    in.readInt();
    for (in.skipWhile(" "); !in.eof(); in.skipWhile(" ")) {
        const std::string_view option = in.skipToAny("= ");
        if (option == "t" || option == "a") in.skipOne('=');
        if (option == "t") transportNumbers = readTransportOption(in);
        if (option == "a") attributeSets = readAttributeOption(in);
        in.skipTo(' ');
    }
    if (attributeSets.empty()) attributeSets.emplace_back();

    const auto add = [&](const resip::Data& protocol) {
        for (const Numbers& numbers : attributeSets) {
            if (configurations.size() == kMostConfigurations) return;
            resip::SdpMedium& configuration = configurations.emplace_back(medium);
            configuration.protocol = protocol;
            for (const int number : numbers) {
                const auto found = attributes.find(number);
                if (found == attributes.end()) continue;
                configuration.addAttribute(found->second.name, found->second.value);
            }
        }
    };
    if (transportNumbers.empty()) add(medium.protocol);
    for (const int number : transportNumbers) {
        const auto found = transports.find(number);
        if (found != transports.end()) add(toWord(found->second));
    }
    return configurations;
}

}  // namespace sdpcontainer
