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

/// "+491701234567" for "+49 (0)170 / 123-45 67". Names stay as they are, and so does what is too
/// short for a telephone number: "100-1" may be one.
resip::Data withoutGaps(const resip::Data& typed) {
    constexpr std::string_view kDialled = "+0123456789*#";
    constexpr int kShortest = 7;
    resip::Data number = typed;
    if (typed.find("+") != typed.npos) number.replace("(0)", "");  // to be dialled at home alone
    // The last ones come along when a number is copied: blanks and hyphens that do not break, a
    // dash, and marks of the direction of writing.
    for (const char* gap : {" ", "-", ".", "/", "(", ")", "\u00a0", "\u202f", "\u2011", "\u2013",
                            "\u202a", "\u202c", "\u200e"}) {
        number.replace(gap, "");
    }
    const bool isNumber = number.size() >= kShortest &&
                          std::string_view(number).find_first_not_of(kDialled) == number.npos;
    return isNumber ? number : typed;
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
