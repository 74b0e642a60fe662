/*
 * Reads and edits URIs as one stored text, cut into scheme, user info, host, port, parameters and
 * headers. cut() moves a ParseBuffer from front to back and leaves the address to cutSip(),
 * cutTel() or cutOther(), depending on the scheme. Separators stay in the parts, such as the ":"
 * of the scheme and the "@" of the user info; getters strip them and setters put them back. Text
 * from the application is adapted by asWritten() and then escaped, while received text with
 * illegal characters in its user info is refused.
 */
#include "Uri.h"

#include <atomic>

#include "Characters.h"
#include "HostPort.h"
#include "base/HostName.h"

namespace resip {
namespace {

constexpr CharSet kSchemeCharacters = kAlphanumeric | "+-.";
// "&" and "=" are left out, so they get escaped inside a name or value and cannot split a header.
constexpr CharSet kHeaderCharacters = kUnreserved | "[]/?:+$";
constexpr CharSet kDigits = "0123456789";
/// They would end the URI, or the line that it stands in.
constexpr CharSet kNeverInUri = kControls | " \"<>";
constexpr int kMostHeaders = 128;

/// The characters that a user name holds unescaped. ";" would be legal, but starts its parameters.
class UserCharacters {
public:
    UserCharacters() noexcept { reset(); }
    bool contains(char c) const noexcept {
        return mLeave[index(c)].load(std::memory_order_relaxed);
    }
    // Characters that would end the user name or start an escape are ignored without an error.
    void leave(char c) noexcept {
        constexpr CharSet ends = kNeverInUri | "%:;@";
        if (!ends.contains(c)) mLeave[index(c)].store(true, std::memory_order_relaxed);
    }
    // The flags are independent of each other, so relaxed order is enough. A thread that escapes a
    // name during a reset may see old and new flags mixed.
    void reset() noexcept {
        constexpr CharSet standard = kUnreserved | "&=+$,?/";
        for (int c = 0; c < 256; ++c) {
            mLeave[c].store(standard.contains(static_cast<char>(c)), std::memory_order_relaxed);
        }
    }

private:
    // A plain char may be signed; without the cast, bytes above 127 would give a negative index.
    static int index(char c) noexcept { return static_cast<unsigned char>(c); }
    std::array<std::atomic<bool>, 256> mLeave;
};

UserCharacters& userCharacters() noexcept {
    static UserCharacters characters;
    return characters;
}

bool startsWithEscape(std::string_view text) {
    constexpr CharSet hex = kDigits | "abcdefABCDEF";
    return text.size() > 2 && text[0] == '%' && hex.contains(text[1]) && hex.contains(text[2]);
}

/// The ":" and the port at the end of an address without a user, if that is what they are.
std::string_view trailingPort(std::string_view address) {
    const std::size_t colon = std::min(address.rfind(':'), address.size());
    const std::string_view host = address.substr(0, colon);
    const std::string_view port = address.substr(colon);
    // A second colon means an IPv6 address without brackets, whose last group is no port.
    // "[::1]:5060" gives ":5060", but "2001:db8::1" gives nothing.
    const bool isOneHost = host.find(':') == host.npos || host.ends_with(']');
    // The size limit, a colon and five digits, comes before readPort(), so that longer numbers are
    // never converted.
    const bool isPort = port.size() > 1 && port.size() <= 6 &&
                        consistsOf(kDigits, port.substr(1)) && readPort(port) <= kHighestPort;
    return isOneHost && isPort ? port : "";
}

/// In lower case when it is one that the stack knows.
std::string_view normalized(std::string_view scheme) noexcept {
    static constexpr std::string_view kKnown[] = {"sip", "sips", "tel"};
    for (const std::string_view known : kKnown) {
        if (equalsNoCase(scheme, known)) return known;
    }
    return scheme;
}

void checkScheme(std::string_view scheme) {
    if (!consistsOf(kSchemeCharacters, scheme) || kDigits.contains(scheme[0])) {
        throw ParseException("expected a scheme");
    }
}

/// What a person typed, "sip:ann@bücher.example", with the name that the host has in SIP. Names of
/// users may be addresses themselves: "sip:ann@example.org@sip.example".
std::string asWritten(std::string_view typed) {
    std::string text(typed);
    const std::size_t colon = typed.find(':');
    const std::string_view scheme = normalized(typed.substr(0, colon));
    if (colon == typed.npos || (scheme != "sip" && scheme != "sips")) return text;
    const std::size_t firstAt = typed.find('@');
    // The search for the end of the host starts at the first "@", because a password in front of
    // it may hold a ":". The last "@" before that end then divides user and host.
    const std::size_t end = typed.find_first_of(":;?", firstAt == typed.npos ? colon + 1 : firstAt);
    const std::size_t at = typed.substr(0, end).rfind('@');
    const std::size_t begin = (at == typed.npos ? colon : at) + 1;
    const std::string_view host = typed.substr(begin, end - begin);
    const bool isForeign = std::any_of(host.begin(), host.end(), [](char c) { return c & 0x80; });
    if (isForeign) text.replace(begin, host.size(), asciiHost(host));
    if (at != firstAt) {
        Data user(typed.substr(0, at));
        user.replace("@", "%40");
        text.replace(0, at, std::string_view(user));
    }
    return text;
}

}  // namespace

Uri::Uri(std::string_view text) : WrittenValue(ParameterGrammar::Uri, asWritten(text)) {
    cut();
    escapeUserInfo();
}

Uri::Uri(Received text) : WrittenValue(ParameterGrammar::Uri, text) {
    cut();
    refuse(kNeverInUri, part(kUserInfo));
}

void Uri::cut() {
    ParseBuffer in(text());
    const std::string_view scheme = normalized(in.skipTo(':'));
    const bool isSip = scheme == "sip" || scheme == "sips";
    if (!isSip) checkScheme(scheme);
    in.skipOne(':');
    endPart(kScheme, in.position());

    if (isSip) {
        cutSip(in);
    } else if (scheme == "tel") {
        cutTel(in);
    } else {
        cutOther(in);
    }

    refuse(kNeverInUri, in.rest());
    in.skipTo('?');
    endPart(kParameters, in.position());
    parameters().check();
    const std::string_view headers = in.skipAll();
    endPart(kHeaders, in.position());
    // 127 "&" join 128 headers, which is still allowed; one more "&" throws.
    if (std::count(headers.begin(), headers.end(), '&') >= kMostHeaders) {
        throw ParseException("too many headers");
    }
    // This comes last because replacePart() changes the text that `in` and the views above point
    // into.
    if (isSip && part(kHost)[0] == '[' && part(kHost).find(":::") != text().npos) {
        replacePart(kHost, withoutExtraColon(part(kHost)));
    }
}

void Uri::cutSip(ParseBuffer& in) {
    // The "@" goes into the user info. A URI without one gets an empty part here.
    if (const auto at = in.rest().find('@'); at != std::string_view::npos) in.skip(at + 1);
    endPart(kUserInfo, in.position());
    skipHost(in);
    endPart(kHost, in.position());
    skipPort(in);
    endPart(kPort, in.position());
    if (!in.eof() && !in.at(';') && !in.at('?')) throw ParseException("expected ';' or '?'");
}

void Uri::cutTel(ParseBuffer& in) {
    // The number is stored as user info without an "@". An empty number is refused, and so is one
    // that runs into ":" or "@".
    if (in.skipToAny(";?:@").empty() || in.at(':') || in.at('@')) {
        throw ParseException("expected a number");
    }
    endPart(kUserInfo, in.position());
}

void Uri::cutOther(ParseBuffer& in) {
    // Looks ahead on a copy, so `in` stays at the start of the address. In "tone:5;duration=300"
    // the address is "5", which becomes the host.
    std::string_view address = ParseBuffer(in).skipTo(';');
    std::string_view port;
    if (address.find_first_of("/|") == std::string_view::npos) {
        address = address.substr(0, address.find('?'));
        // Without an "@", npos + 1 wraps to 0 and nothing is skipped.
        const std::string_view user = in.skip(address.find('@') + 1);
        endPart(kUserInfo, in.position());
        address.remove_prefix(user.size());
        port = trailingPort(address);
    }
    refuse(kNeverInUri, in.skip(address.size() - port.size()));
    endPart(kHost, in.position());
    in.skip(port.size());
    endPart(kPort, in.position());
}

// Keeps ":", ";" and "@" because they divide the user info, and copies complete escapes unchanged
// so that they are not escaped twice. A "%" that starts no escape becomes "%25": "a b%41%zz" turns
// into "a%20b%41%25zz".
void Uri::escapeUserInfo() {
    struct {
        bool contains(char c) const noexcept {
            return c == ':' || c == ';' || c == '@' || userCharacters().contains(c);
        }
    } legal;

    std::string written;
    for (ParseBuffer typed(part(kUserInfo)); !typed.eof();) {
        written += percentEscaped(typed.skipTo('%'), legal);
        if (startsWithEscape(typed.rest())) {
            written += typed.skip(3);
        } else if (typed.skipIf('%')) {
            written += "%25";
        }
    }
    if (written != part(kUserInfo)) replacePart(kUserInfo, written);
}

std::string_view Uri::scheme() const noexcept {
    const std::string_view written = part(kScheme);  // with its ":"
    return normalized(written.substr(0, written.find(':')));
}

bool Uri::isSip() const noexcept {
    return scheme() == "sip" || scheme() == "sips";
}

bool Uri::isTel() const noexcept {
    return scheme() == "tel";
}

std::string_view Uri::userInfo() const noexcept {
    return part(kUserInfo).substr(0, part(kUserInfo).find('@'));
}

// Ends at the password or at the parameters of the user, whichever comes first, and keeps escapes
// as they are.
std::string_view Uri::rawUser() const noexcept {
    return userInfo().substr(0, userInfo().find_first_of(":;"));
}

std::string_view Uri::rawPassword() const noexcept {
    const std::size_t colon = userInfo().find(':');
    return colon == text().npos ? "" : userInfo().substr(colon + 1);
}

Data Uri::user() const {
    return Data(rawUser()).percentDecoded();
}

Data Uri::password() const {
    return Data(rawPassword()).percentDecoded();
}

std::string_view Uri::host() const noexcept {
    return withoutBrackets(part(kHost));
}

int Uri::port() const noexcept {
    return readPort(part(kPort));
}

void Uri::setScheme(std::string_view scheme) {
    checkScheme(scheme);
    // Copied first, since replacePart() changes the text under the view. The user info is written
    // again after the scheme because a tel URI has no "@" behind it and the others do.
    const std::string info(userInfo());
    replacePart(kScheme, std::string(scheme) + ":");
    writeUserInfo(info);
}

// The old password is already escaped and goes back unchanged; parameters behind the old user name
// are dropped.
void Uri::setUser(std::string_view user) {
    const std::string password(rawPassword());
    writeUserInfo(percentEscaped(user, userCharacters()) +
                  (password.empty() ? "" : ":" + password));
}

void Uri::setPassword(std::string_view password) {
    // Cuts at ":" alone, so parameters of the user name survive a new password.
    const std::string user(userInfo().substr(0, userInfo().find(':')));
    writeUserInfo(password.empty() ? user
                                   : user + ":" + percentEscaped(password, userCharacters()));
}

void Uri::writeUserInfo(std::string info) {
    // Must come before isTel(), which depends on the scheme.
    beSip();
    if (!info.empty() && !isTel()) info += '@';
    replacePart(kUserInfo, info);
}

void Uri::setHost(std::string_view host) {
    beSip();
    // Brackets are taken off and put on again, so an IPv6 address may be given with or without
    // them.
    const Data written = withBrackets(withoutBrackets(host));
    if (isSip() && !written.empty()) {
        ParseBuffer in(written);
        skipHost(in);
        // Refuses "example.org:5060", for instance, since the port has its own setter.
        if (!in.eof()) throw ParseException("more than a host");
    }
    refuse(kNeverInUri | ";", written);
    replacePart(kHost, written);
}

void Uri::setPort(int port) {
    if (port < 0 || port > kHighestPort) throw ParseException("no such port");
    beSip();
    // Port 0 removes the port along with its colon.
    replacePart(kPort, port ? ":" + std::to_string(port) : "");
}

void Uri::beSip() {
    if (part(kScheme).empty()) replacePart(kScheme, "sip:");
}

std::vector<Parameter> Uri::embeddedHeaders() const {
    std::vector<Parameter> result;
    for (ParseBuffer in(part(kHeaders)); !in.eof();) {
        in.skipOne();  // "?" or "&"
        const std::string_view name = in.skipToAny("=&");
        const bool isFlag = !in.skipIf('=');
        const std::string_view value = in.skipTo('&');
        if (name.empty()) continue;
        // Decoding comes after the split, so an escaped "&" stays inside its value.
        // "?Replaces=a%40b&Reason" gives Replaces with "a@b", and Reason as a flag with an empty
        // value.
        result.push_back({Data(name).percentDecoded(), Data(value).percentDecoded(), isFlag});
    }
    return result;
}

void Uri::addEmbeddedHeader(std::string_view name, std::string_view value) {
    beSip();
    const std::string_view old = part(kHeaders);
    replacePart(kHeaders, std::string(old) + (old.empty() ? "?" : "&") +
                              percentEscaped(name, kHeaderCharacters) + "=" +
                              percentEscaped(value, kHeaderCharacters));
}

void Uri::clearEmbeddedHeaders() {
    replacePart(kHeaders, "");
}

// Builds on the raw user, so escapes stay and the password is left out. The port part brings its
// own ":".
Data Uri::address(std::string_view host, bool withPort) const {
    Data result = rawUser();
    if (!result.empty() && !isTel()) result += '@';
    result += host;
    return withPort ? result + part(kPort) : result;
}

Data Uri::getAOR(bool withPort) const {
    return empty() ? Data() : Data(scheme()) + ":" + address(part(kHost), withPort);
}

Data Uri::getAorNoPort() const {
    return address(part(kHost), false);
}

Data Uri::getAorLower() const {
    return address(Data(part(kHost)).toLower(), true);
}

// Affects later escaping only; URIs that are already written keep their text.
void Uri::setUserCharNotEscaped(char c) noexcept {
    userCharacters().leave(c);
}

void Uri::resetUserEscaping() noexcept {
    userCharacters().reset();
}

}  // namespace resip
