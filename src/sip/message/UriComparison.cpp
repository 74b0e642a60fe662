#include <algorithm>
#include <compare>

#include "Uri.h"
#include "base/GenericIPAddress.h"

namespace resip {
namespace {

enum class Rules {
    Exact,
    NoCase,
    Number,  ///< NoCase, and without what only makes a telephone number easier to read
};

/// Gives the characters of a text as they count in a comparison.
class Characters {
public:
    static constexpr int kEnd = -1;

    Characters(std::string_view text, Rules rules) noexcept : mRest(text), mRules(rules) {}

    int next() {
        if (mRules == Rules::Number) mRest.skipWhile("-.()");
        if (mRest.eof()) return kEnd;
        return mRest.at('%') ? nextEscaped() : fold(mRest.skip(1)[0]);
    }

private:
    /// An escape stands for its character, unless that is a reserved one (RFC 2396 2.2).
    int nextEscaped() {
        const std::string_view escape = mRest.rest().substr(0, 3);
        const Data decoded = Data(escape).percentDecoded();
        if (escape.size() < 3 || decoded.size() != 1) return mRest.skip(1)[0];
        mRest.skip(3);
        constexpr CharSet reserved = ";/?:@&=+$,";
        return fold(decoded[0]) + (reserved.contains(decoded[0]) ? 256 : 0);
    }

    int fold(char c) const noexcept {
        const bool isUpper = c >= 'A' && c <= 'Z';
        return static_cast<unsigned char>(isUpper && mRules != Rules::Exact ? c | 0x20 : c);
    }

    ParseBuffer mRest;
    Rules mRules;
};

std::strong_ordering compare(std::string_view a, std::string_view b, Rules rules) {
    if (a == b) return std::strong_ordering::equal;
    Characters left(a, rules);
    Characters right(b, rules);
    for (;;) {
        const int l = left.next();
        const int r = right.next();
        if (l != r) return l <=> r;
        if (l == Characters::kEnd) return std::strong_ordering::equal;
    }
}

/// RFC 5954 4.2: addresses compare by value, not by spelling.
std::strong_ordering compareHosts(std::string_view a, std::string_view b, Rules rules) {
    const auto left = GenericIPAddress::parse(a);
    const auto right = GenericIPAddress::parse(b);
    if (left && right) return *left <=> *right;
    if (left || right) return left ? std::strong_ordering::less : std::strong_ordering::greater;
    return compare(a, b, rules);
}

/// Whether all of `a` have a fitting partner in `b`, as far as they need one.
bool agree(const ParameterView& a, const ParameterView& b, bool isTel) {
    // The rule of RFC 3261 19.1.4 leaves `transport` out of this list, though one of its examples
    // says otherwise: registrars answer with and without it.
    constexpr std::string_view needed[] = {"user", "ttl", "method", "maddr"};
    for (const auto& mine : a) {
        if (const auto other = b.find(mine.name)) {
            const bool isNumber =
                isTel && (mine.value.starts_with('+') || equalsNoCase(mine.name, "ext"));
            const Rules rules = isNumber ? Rules::Number : Rules::NoCase;
            if (compare(mine.value, other->value, rules) != 0) return false;
        } else if (isTel || std::any_of(std::begin(needed), std::end(needed),
                                        [&](auto name) { return equalsNoCase(name, mine.name); })) {
            return false;
        }
    }
    return true;
}

bool sameHeaders(const std::vector<Parameter>& a, const std::vector<Parameter>& b) {
    return std::is_permutation(
        a.begin(), a.end(), b.begin(), b.end(), [](const Parameter& x, const Parameter& y) {
            return equalsNoCase(x.name, y.name) && equalsNoCase(x.value, y.value);
        });
}

}  // namespace

std::strong_ordering Uri::comparePlace(const Uri& other, std::string_view user,
                                       std::string_view otherUser) const {
    const Rules userRules = isTel() ? Rules::Number : Rules::Exact;
    const Rules hostRules = equalsNoCase(scheme(), "tone") ? Rules::Exact : Rules::NoCase;
    if (const auto order = compare(scheme(), other.scheme(), Rules::NoCase); order != 0)
        return order;
    if (const auto order = compare(user, otherUser, userRules); order != 0) return order;
    if (const auto order = compareHosts(host(), other.host(), hostRules); order != 0) return order;
    return port() <=> other.port();
}

bool operator==(const Uri& a, const Uri& b) {
    if (a.text() == b.text()) return true;
    const bool isTel = a.isTel();
    return a.comparePlace(b, a.part(Uri::kUserInfo), b.part(Uri::kUserInfo)) == 0 &&
           agree(a.parameters(), b.parameters(), isTel) &&
           agree(b.parameters(), a.parameters(), isTel) &&
           sameHeaders(a.embeddedHeaders(), b.embeddedHeaders());
}

bool operator<(const Uri& a, const Uri& b) {
    return a.comparePlace(b, a.rawUser(), b.rawUser()) < 0;
}

}  // namespace resip
