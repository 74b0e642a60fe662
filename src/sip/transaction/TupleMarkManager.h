#pragma once

#include <cstdint>
#include <map>

#include "base/Tuple.h"

namespace resip {

/// What a stack has learned of servers: black ones are left out, grey ones come last, white ones
/// first among equals. Each mark ends by itself.
class TupleMarkManager {
public:
    enum class Mark { None, White, Grey, Black };

    void mark(const Tuple& tuple, Mark mark, std::uint64_t forMs);
    Mark markOf(const Tuple& tuple) const;
    /// On the monotonic clock; 0 when it has none.
    std::uint64_t endOfMark(const Tuple& tuple) const;
    void clear() { mMarks.clear(); }
    /// Marks go with the DNS cache: clears them when this is another generation than before.
    void followCache(std::uint64_t generation);

private:
    struct Entry {
        Mark mark;
        std::uint64_t untilMs;  ///< monotonic
    };
    std::map<Tuple, Entry> mMarks;
    std::uint64_t mGeneration = 0;
};

}  // namespace resip
