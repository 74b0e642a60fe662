#pragma once

#include <cstdint>
#include <map>

namespace Orvane::Msrp {

/// Which bytes have come, as ranges that touch neither each other nor themselves twice.
class RangeSet {
public:
    /// Bytes from `start` up to `end`, which is not among them.
    void add(std::uint64_t start, std::uint64_t end) {
        if (start >= end) return;
        auto next = mRanges.upper_bound(start);
        if (next != mRanges.begin()) {
            if (const auto before = std::prev(next); before->second >= start) next = before;
        }
        while (next != mRanges.end() && next->first <= end) {
            start = std::min(start, next->first);
            end = std::max(end, next->second);
            mCount -= next->second - next->first;
            next = mRanges.erase(next);
        }
        mRanges.emplace(start, end);
        mCount += end - start;
    }
    std::uint64_t count() const { return mCount; }
    std::size_t pieces() const { return mRanges.size(); }

private:
    std::map<std::uint64_t, std::uint64_t> mRanges;
    std::uint64_t mCount = 0;
};

}  // namespace Orvane::Msrp
