#include "DnsCache.h"

#include "base/Clock.h"

namespace resip {
namespace {

constexpr std::uint32_t kShortestSeconds = 1;
constexpr std::uint32_t kLongestSeconds = 24 * 60 * 60;
/// Zones set days for that, and a name can be missing by mistake.
constexpr std::uint32_t kLongestAbsenceSeconds = 5 * 60;
constexpr std::size_t kMostEntries = 10'000;

}  // namespace

bool DnsCache::holds(const Entry& entry) const {
    return !mFreezers.empty() || Clock::monoMs() < entry.untilMs;
}

std::shared_ptr<const DnsReply> DnsCache::find(const DnsQuestion& question) const {
    const auto entry = mEntries.find(question);
    return entry != mEntries.end() && holds(entry->second) ? entry->second.reply : nullptr;
}

void DnsCache::add(const DnsQuestion& question, std::shared_ptr<const DnsReply> reply) {
    const auto longest = reply->isEmpty() ? kLongestAbsenceSeconds : kLongestSeconds;
    const auto seconds = std::clamp(reply->ttl, kShortestSeconds, longest);
    if (mEntries.size() >= kMostEntries) makeRoom();
    mEntries[question] = {std::move(reply), Clock::monoMs() + seconds * std::uint64_t{1000}};
}

void DnsCache::makeRoom() {
    std::erase_if(mEntries, [this](const auto& entry) { return !holds(entry.second); });
    if (mEntries.size() < kMostEntries) return;
    mEntries.erase(std::ranges::min_element(
        mEntries, {}, [](const auto& entry) { return entry.second.untilMs; }));
}

void DnsCache::clear() {
    mEntries.clear();
    ++mGeneration;
}

void DnsCache::freeze(int key) {
    // What is old by now does not come back to life.
    std::erase_if(mEntries, [this](const auto& entry) { return !holds(entry.second); });
    mFreezers.insert(key);
}

bool DnsCache::hasRecordOfType(int type) const {
    return std::ranges::any_of(mEntries, [&](const auto& entry) {
        return entry.first.type == type && holds(entry.second) && !entry.second.reply->isEmpty();
    });
}

}  // namespace resip
