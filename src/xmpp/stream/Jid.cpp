#include "Jid.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <ostream>

#include "Preparation.h"
#include "base/HostName.h"

namespace Orvane::Xmpp {
namespace {

constexpr std::size_t kLongestPart = 1023;

bool isAscii(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c < 0x7F; });
}

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
}

std::optional<std::string> checked(std::optional<std::string> part, std::string_view forbidden) {
    const auto isControl = [](unsigned char c) { return c < ' ' || c == 0x7F; };
    if (!part || part->empty() || part->size() > kLongestPart ||
        std::any_of(part->begin(), part->end(), isControl) ||
        part->find_first_of(forbidden) != std::string::npos) {
        return std::nullopt;
    }
    return part;
}

/// Plain ASCII only changes its case, if that.
std::optional<std::string> folded(std::string_view text, const Preparation& profile) {
    if (text.size() > kLongestPart) return std::nullopt;
    if (!isAscii(text)) return profile(text);
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), lower);
    return result;
}

std::optional<std::string> preparedLocal(std::string_view text) {
    static const Preparation profile(USPREP_RFC3920_NODEPREP);
    return checked(folded(text, profile), " \"&'/:<>@");
}

std::optional<std::string> preparedDomain(std::string_view text) {
    static const Preparation profile(USPREP_RFC3491_NAMEPREP);
    if (text.ends_with('.')) text.remove_suffix(1);
    return checked(folded(text, profile), " \"&'/<>@");
}

std::optional<std::string> preparedResource(std::string_view text) {
    static const Preparation profile(USPREP_RFC3920_RESOURCEPREP);
    if (text.size() > kLongestPart) return std::nullopt;
    return checked(isAscii(text) ? std::string(text) : profile(text), "");
}

}  // namespace

Jid::Jid(std::string_view text) {
    const auto slash = text.find('/');
    const std::string_view bare = text.substr(0, slash);
    const auto at = bare.find('@');
    const bool hasLocal = at != std::string_view::npos;
    const bool hasResource = slash != std::string_view::npos;
    // "@example.org" and "example.org/" name nobody.
    if ((hasLocal && at == 0) || (hasResource && slash + 1 == text.size())) return;
    prepare(hasLocal ? bare.substr(0, at) : "", hasLocal ? bare.substr(at + 1) : bare,
            hasResource ? text.substr(slash + 1) : "");
}

Jid::Jid(std::string_view local, std::string_view domain, std::string_view resource) {
    prepare(local, domain, resource);
}

void Jid::prepare(std::string_view local, std::string_view domain, std::string_view resource) {
    auto preparedDomain = Xmpp::preparedDomain(domain);
    auto preparedLocal = local.empty() ? std::string() : Xmpp::preparedLocal(local);
    auto preparedResource = resource.empty() ? std::string() : Xmpp::preparedResource(resource);
    if (!preparedDomain || !preparedLocal || !preparedResource) return;
    mDomain = std::move(*preparedDomain);
    mLocal = std::move(*preparedLocal);
    mResource = std::move(*preparedResource);
}

Jid Jid::bare() const {
    Jid result = *this;
    result.mResource.clear();
    return result;
}

Jid Jid::with(std::string_view resource) const {
    auto prepared = preparedResource(resource);
    if (!prepared || !*this) return {};
    Jid result = *this;
    result.mResource = std::move(*prepared);
    return result;
}

std::string Jid::asciiDomain() const {
    return isAscii(mDomain) ? mDomain : resip::asciiHost(mDomain);
}

std::string Jid::bareText() const {
    std::string result;
    result.reserve(mLocal.size() + mDomain.size() + mResource.size() + 2);
    if (!mLocal.empty()) result.append(mLocal).append("@");
    return result.append(mDomain);
}

std::string Jid::text() const {
    std::string result = bareText();
    return mResource.empty() ? result : result.append("/").append(mResource);
}

std::ostream& operator<<(std::ostream& out, const Jid& jid) {
    return out << jid.text();
}

}  // namespace Orvane::Xmpp
