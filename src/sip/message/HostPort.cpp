/*
 * Reads hosts and ports out of a message and converts IPv6 addresses between their bracketed and
 * bare forms. skipHost and skipPort check the text and move the buffer on; the others work on text
 * that is already cut out.
 */
#include "HostPort.h"

#include <charconv>

#include "Characters.h"
#include "base/DnsUtil.h"

namespace resip {
namespace {

constexpr CharSet kName = kAlphanumeric | "-._";

bool isIpv6(std::string_view text) {
    return DnsUtil::isIpv6Text(text) || DnsUtil::isIpv6Text(withoutExtraColon(text));
}

}  // namespace

void skipHost(ParseBuffer& in) {
    if (in.skipIf('[')) {
        const std::string_view address = in.skipWhile("0123456789abcdefABCDEF:.");
        // The address ends before any '%', so the scope takes no part in this check.
        if (!isIpv6(address)) throw ParseException("no IPv6 address in brackets");
        if (in.skipIf('%')) in.skipWhile(kName);  // the scope of a link-local address
        in.skipOne(']');
    } else if (in.skipWhile(kName).empty()) {
        throw ParseException("expected a host");
    }
}

void skipPort(ParseBuffer& in) {
    if (in.skipIf(':') && in.readInt() > kHighestPort) throw ParseException("no such port");
}

int readPort(std::string_view port) noexcept {
    int number = 0;
    // The first character is the colon: ":5060" gives 5060. For ":" alone from_chars fails and
    // leaves the 0.
    if (!port.empty()) std::from_chars(port.data() + 1, port.data() + port.size(), number);
    return number;
}

std::string_view withoutBrackets(std::string_view host) noexcept {
    // Both tests can only hold from two characters on, so the length cannot wrap; "[]" gives "".
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

Data withBrackets(std::string_view host) {
    return DnsUtil::isIpv6Text(host) ? "[" + Data(host) + "]" : Data(host);
}

Data withoutExtraColon(std::string_view host) {
    Data mended = host;
    mended.replace(":::", "::");
    return mended;
}

}  // namespace resip
