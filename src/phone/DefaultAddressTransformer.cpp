#include <orvane/DefaultAddressTransformer.h>
#include <orvane/Result.h>

#include <algorithm>

#include "base/DnsUtil.h"
#include "sip/message/Uri.h"

namespace Orvane {
namespace {

constexpr int kSipPort = 5060;

resip::Uri parseDomain(std::string_view text) {
    const std::string_view scheme = text.substr(0, text.find(':'));
    const bool isWhole = scheme != text && (scheme == "sip" || scheme == "sips" || scheme == "tel");
    resip::Uri domain(isWhole ? std::string(text) : "sip:" + std::string(text));
    if (domain.host().empty()) throw resip::ParseException("a domain without a host");
    domain.setUser("");
    return domain;
}

std::string_view trimmed(std::string_view text) {
    constexpr const char* kBlanks = " \t\r\n";
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

bool isDialled(std::string_view text) {
    return !text.empty() && text.find_first_not_of("+0123456789*#") == text.npos;
}

/// "+491701234567" for "+49 (0)170 / 123-45 67", and "116117" for "116 117". Names stay as they
/// are; "100-1" may be one, so short numbers lose blanks alone.
resip::Data withoutGaps(const resip::Data& typed) {
    constexpr int kShortestWithMarks = 7;
    const auto without = [](resip::Data text, std::initializer_list<const char*> gaps) {
        for (const char* gap : gaps) text.replace(gap, "");
        return text;
    };
    // Blanks that do not break, and marks of the direction of writing, come along when a number is
    // copied; so do a hyphen that does not break, and a dash.
    const resip::Data closed =
        without(typed, {" ", "\u00a0", "\u202f", "\u202a", "\u202c", "\u200e"});
    if (isDialled(closed)) return closed;
    resip::Data number = closed;
    if (number.find("+") != number.npos) number.replace("(0)", "");  // to be dialled at home alone
    number = without(number, {"-", ".", "/", "(", ")", "\u2011", "\u2013"});
    return isDialled(number) && number.size() >= kShortestWithMarks ? number : typed;
}

/// "sip:192.0.2.7:5070" calls a device by its address, and nobody of that name.
bool namesDevice(std::string_view typed) {
    const std::string_view scheme = typed.substr(0, typed.find(':'));
    if (!resip::equalsNoCase(scheme, "sip") && !resip::equalsNoCase(scheme, "sips")) return false;
    const std::string_view place = typed.substr(std::min(scheme.size() + 1, typed.size()));
    return place.starts_with('[') ||
           resip::DnsUtil::isIpv4Text(place.substr(0, place.find_first_of(":;?")));
}

/// Completes what was typed: `bob` and `sip:bob` get the domain, `bob@host:5070` its scheme.
resip::Uri parseTarget(std::string_view typed, const resip::Uri& domain) {
    const bool hasHost = typed.find('@') != typed.npos;
    const bool isDevice = !hasHost && namesDevice(typed);
    const bool hasScheme = typed.find(':') < typed.find('@');
    resip::Data text = typed;
    if (!hasScheme) {
        text = resip::Data(hasHost ? "sip" : domain.scheme()) + ":" +
               (hasHost ? text : withoutGaps(text));
    }
    if (!hasHost && !isDevice && text.toLower().find("tel:") == text.npos) {
        const resip::Data place = domain.getAOR(true);
        text = text + "@" + place.substr(place.find(":") + 1);
    }
    resip::Uri target(text);
    if (target.user().empty() && !isDevice) throw resip::ParseException("nobody to call");
    return target;
}

/// `place` gives the scheme as well: who asked for a secure call must not get another.
resip::Uri reduced(const resip::Data& user, const resip::Uri& place) {
    const bool isSecure = place.scheme() == "sips";
    resip::Uri uri;
    uri.setScheme(isSecure ? "sips" : "sip");
    uri.setUser(user);
    uri.setHost(place.host());
    uri.setPort(place.port() == kSipPort && !isSecure ? 0 : place.port());
    return uri;
}

}  // namespace

int DefaultAddressTransformer::transform(const orv::string& address,
                                         AddressTransformContext context, orv::string& result) try {
    result = address;
    if (context.domain.empty()) return kFailed;

    const resip::Uri domain = parseDomain(context.domain.view());
    const resip::Uri target = parseTarget(trimmed(address.view()), domain);
    const bool isNumber = target.scheme() == "tel";
    resip::Uri uri =
        isNumber ? reduced(withoutGaps(target.user()), domain) : reduced(target.user(), target);
    if (isNumber) uri.setParam("user", "phone");
    result = uri.text();
    return 0;
} catch (const resip::ParseException&) {
    return kFailed;
}

}  // namespace Orvane
