#include "TupleMarkManager.h"

#include "base/Clock.h"

namespace resip {
namespace {

constexpr std::size_t kMostMarks = 10'000;

}  // namespace

void TupleMarkManager::mark(const Tuple& tuple, Mark mark, std::uint64_t forMs) {
    const std::uint64_t now = Clock::monoMs();
    if (mMarks.size() >= kMostMarks) {
        std::erase_if(mMarks, [&](const auto& entry) { return entry.second.untilMs <= now; });
        if (mMarks.size() >= kMostMarks) mMarks.erase(mMarks.begin());
    }
    mMarks[tuple] = {mark, now + forMs};
}

TupleMarkManager::Mark TupleMarkManager::markOf(const Tuple& tuple) const {
    const auto entry = mMarks.find(tuple);
    const bool holds = entry != mMarks.end() && Clock::monoMs() < entry->second.untilMs;
    return holds ? entry->second.mark : Mark::None;
}

std::uint64_t TupleMarkManager::endOfMark(const Tuple& tuple) const {
    const auto entry = mMarks.find(tuple);
    return entry == mMarks.end() ? 0 : entry->second.untilMs;
}

void TupleMarkManager::followCache(std::uint64_t generation) {
    if (std::exchange(mGeneration, generation) != generation) clear();
}

}  // namespace resip
