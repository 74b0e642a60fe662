#include "Redirection.h"

#include <algorithm>
#include <charconv>

namespace resip {
namespace {

constexpr std::size_t kMostTargets = 10;

double preference(const NameAddr& contact) {
    if (!contact.hasParam("q")) return 1;
    const Data text = contact.param("q");
    double value = 0;
    std::from_chars(text.begin(), text.end(), value);
    return value;
}

}  // namespace

void Redirection::take(const SipMessage& response) {
    if (!response.isWellFormed(h_Contacts)) return;
    std::vector<NameAddr> contacts;
    for (const NameAddr& contact : response.header(h_Contacts)) {
        const bool isKnown = std::find(mKnown.begin(), mKnown.end(), contact.uri()) != mKnown.end();
        if (isKnown || contact.uri().empty()) continue;
        if (mKnown.size() == kMostTargets) break;
        mKnown.push_back(contact.uri());
        contacts.push_back(contact);
    }
    std::stable_sort(contacts.begin(), contacts.end(),
                     [](const auto& a, const auto& b) { return preference(a) > preference(b); });
    mTargets.insert(mTargets.end(), contacts.rbegin(), contacts.rend());
}

std::optional<NameAddr> Redirection::next() {
    if (mTargets.empty()) return std::nullopt;
    const NameAddr target = mTargets.back();
    mTargets.pop_back();
    return target;
}

}  // namespace resip
