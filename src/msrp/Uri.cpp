/*
 * Turns MSRP URIs and paths into text and back, and makes the random ids of sessions and messages.
 * parse() cuts the text into ever smaller pieces with takeUntil(), and text() puts them together
 * in the same order. parsePath() and pathText() do this for lists separated by spaces.
 */
#include "Uri.h"

#include <charconv>

#include "base/Random.h"

namespace Orvane::Msrp {
namespace {

/// Cuts off and returns what stands before `separator`, or everything.
std::string_view takeUntil(std::string_view& rest, char separator) {
    const auto end = rest.find(separator);
    const std::string_view part = rest.substr(0, end);
    rest = end == rest.npos ? std::string_view() : rest.substr(end + 1);
    return part;
}

}  // namespace

Uri Uri::parse(std::string_view text) {
    Uri uri;
    if (text.starts_with("msrps://")) {
        uri.isSecure = true;
    } else if (!text.starts_with("msrp://")) {
        return {};
    }
    std::string_view rest = text.substr(text.find("//") + 2);
    std::string_view address = takeUntil(rest, ';');
    uri.parameters = rest;
    std::string_view authority = takeUntil(address, '/');
    uri.sessionId = address;
    if (const auto at = authority.rfind('@'); at != authority.npos) {
        uri.userInfo = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }
    std::string_view port;
    // An IPv6 address has colons of its own, so its end is the bracket and not the first ':'.
    if (authority.starts_with('[')) {
        authority.remove_prefix(1);
        uri.host = takeUntil(authority, ']');
        if (authority.starts_with(':')) port = authority.substr(1);
    } else {
        uri.host = takeUntil(authority, ':');
        port = authority;
    }
    // Without digits from_chars leaves the port as it was. 70000 is read and then rejected by the
    // range check.
    std::from_chars(port.data(), port.data() + port.size(), uri.port);
    if (uri.port < 0 || uri.port > 65535) return {};
    return uri;
}

std::string Uri::text() const {
    std::string text = isSecure ? "msrps://" : "msrp://";
    if (!userInfo.empty()) text += userInfo + "@";
    // The brackets that parse() took off come back, or the port could not be told from the
    // address.
    text += host.find(':') == host.npos ? host : "[" + host + "]";
    if (port) text += ":" + std::to_string(port);
    if (!sessionId.empty()) text += "/" + sessionId;
    if (!parameters.empty()) text += ";" + parameters;
    return text;
}

Uri Uri::ours(std::string_view host, int port) {
    Uri uri;
    uri.host = host;
    uri.port = port;
    uri.sessionId = makeSessionId();
    uri.parameters = "tcp";
    return uri;
}

std::vector<Uri> parsePath(std::string_view text) {
    std::vector<Uri> path;
    while (!text.empty()) {
        // An invalid URI is left out and the others stay, so the path can be shorter than its
        // text, or empty.
        if (Uri uri = Uri::parse(takeUntil(text, ' ')); uri.isValid()) path.push_back(uri);
    }
    return path;
}

std::string pathText(const std::vector<Uri>& path) {
    std::string text;
    for (const Uri& uri : path) text += (text.empty() ? "" : " ") + uri.text();
    return text;
}

std::string makeSessionId() {
    return resip::Random::cryptoHex(10).toString();
}

// Serves for transaction ids too; SessionImpl::nextChunk() draws again when one occurs in the
// body.
std::string makeMessageId() {
    return resip::Random::cryptoHex(8).toString();
}

}  // namespace Orvane::Msrp
