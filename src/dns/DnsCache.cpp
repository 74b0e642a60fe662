/*
 * Keeps replies by question, each until a time derived from its TTL, within limits of count and
 * bytes. add() clamps the TTL, makes room and stores; find() gives only what still holds,
 * findOld() mostly also what ran out less than a day ago. Expired entries stay until add()
 * replaces them or needs the room. mBytes has to match the entries, so single ones leave through
 * remove().
 */
#include "DnsCache.h"

#include "base/Clock.h"

namespace resip {
namespace {

constexpr std::uint32_t kShortestSeconds = 1;
constexpr std::uint32_t kLongestSeconds = 24 * 60 * 60;
/// Zones set days for that, and a name can be missing by mistake.
constexpr std::uint32_t kLongestAbsenceSeconds = 5 * 60;
constexpr std::uint64_t kOldButUsefulMs = 24 * 60 * 60 * 1000;
constexpr std::size_t kMostEntries = 10'000;
/// Each of them can be some hundred kilobytes long, when a stranger's server wrote it.
constexpr std::size_t kMostBytes = 16'000'000;

}  // namespace

bool DnsCache::holds(const Entry& entry) const {
    return !entry.isOld && (!mFreezers.empty() || Clock::monoMs() < entry.untilMs);
}

std::shared_ptr<const DnsReply> DnsCache::find(const DnsQuestion& question) const {
    const auto entry = mEntries.find(question);
    return entry != mEntries.end() && holds(entry->second) ? entry->second.reply : nullptr;
}

std::shared_ptr<const DnsReply> DnsCache::findOld(const DnsQuestion& question) const {
    const auto entry = mEntries.find(question);
    if (entry == mEntries.end()) return nullptr;
    const auto& reply = entry->second.reply;
    // A host that was missing may be there again. Services are mostly missing for good.
    if (isForAddresses(question) && reply->status == kDnsNoSuchName) return find(question);
    return Clock::monoMs() < entry->second.untilMs + kOldButUsefulMs ? reply : nullptr;
}

void DnsCache::add(const DnsQuestion& question, std::shared_ptr<const DnsReply> reply) {
    // A TTL of 0 becomes one second, a week becomes a day, and an empty reply with an hour gets
    // five minutes.
    const auto longest = reply->isEmpty() ? kLongestAbsenceSeconds : kLongestSeconds;
    const auto seconds = std::clamp(reply->ttl, kShortestSeconds, longest);
    // Overwriting the entry in place would leave its old bytes counted in mBytes.
    if (const auto old = mEntries.find(question); old != mEntries.end()) remove(old);
    const std::size_t bytes = sizeof(Entries::value_type) + question.name.size() + reply->bytes();
    makeRoomFor(bytes);
    mEntries[question] = {std::move(reply), Clock::monoMs() + seconds * std::uint64_t{1000}, bytes};
    mBytes += bytes;
}

bool DnsCache::hasRoomFor(std::size_t bytes) const {
    return mEntries.size() < kMostEntries && mBytes + bytes <= kMostBytes;
}

void DnsCache::makeRoomFor(std::size_t bytes) {
    if (hasRoomFor(bytes)) return;
    removeOld();
    // Expired entries went first; now go those that would expire soonest. The test for an empty
    // map ends the loop when a reply alone is above the limit.
    while (!hasRoomFor(bytes) && !mEntries.empty()) {
        remove(std::ranges::min_element(mEntries, {},
                                        [](const auto& entry) { return entry.second.untilMs; }));
    }
}

void DnsCache::removeOld() {
    for (auto entry = mEntries.begin(); entry != mEntries.end();) {
        entry = holds(entry->second) ? std::next(entry) : remove(entry);
    }
}

DnsCache::Entries::iterator DnsCache::remove(Entries::iterator entry) {
    mBytes -= entry->second.bytes;
    return mEntries.erase(entry);
}

void DnsCache::clear() {
    mEntries.clear();
    mBytes = 0;
    ++mGeneration;
}

void DnsCache::freeze(int key) {
    // Judged before the key goes in: with a freezer present, holds() no longer looks at the clock
    // and would let expired entries pass as fresh.
    for (auto& [question, entry] : mEntries) entry.isOld = !holds(entry);
    mFreezers.insert(key);
}

bool DnsCache::hasRecordOfType(int type) const {
    return std::ranges::any_of(mEntries, [&](const auto& entry) {
        return entry.first.type == type && holds(entry.second) && !entry.second.reply->isEmpty();
    });
}

}  // namespace resip
