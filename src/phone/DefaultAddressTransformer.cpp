#include <orvane/DefaultAddressTransformer.h>
#include <orvane/Result.h>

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

/// Completes what was typed: `bob` and `sip:bob` get the domain, `bob@host:5070` its scheme.
resip::Uri parseTarget(std::string_view typed, const resip::Uri& domain) {
    const bool hasHost = typed.find('@') != typed.npos;
    const bool hasScheme = typed.find(':') < typed.find('@');
    resip::Data text = typed;
    if (!hasScheme) text = resip::Data(hasHost ? "sip" : domain.scheme()) + ":" + text;
    if (!hasHost && text.find("tel:") == text.npos) {
        const resip::Data place = domain.getAOR(true);
        text = text + "@" + place.substr(place.find(":") + 1);
    }
    resip::Uri target(text);
    if (target.user().empty()) throw resip::ParseException("nobody to call");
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
    const resip::Uri target = parseTarget(address.view(), domain);
    const bool isNumber = target.scheme() == "tel";
    resip::Uri uri = reduced(target.user(), isNumber ? domain : target);
    if (isNumber) uri.setParam("user", "phone");
    result = uri.text();
    return 0;
} catch (const resip::ParseException&) {
    return kFailed;
}

}  // namespace Orvane
