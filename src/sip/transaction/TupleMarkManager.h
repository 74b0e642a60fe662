#pragma once

#include <cstdint>
#include <map>

#include "base/Tuple.h"

namespace resip {

class SipMessage;

/// What a stack has learned of servers: black ones are left out, grey ones come last, white ones
/// first among equals. Each mark ends by itself.
class TupleMarkManager {
public:
    enum class Mark { None, White, Grey, Black };

    void mark(const Tuple& tuple, Mark mark, std::uint64_t forMs);
    /// By the answer of a server, or the one that the stack gives in its place, it is seen where
    /// the next requests shall go. True when another server may do better.
    struct Circumstances {
        bool isFirstAnswer;
        std::size_t alternatives;  ///< so many other servers there are
    };
    bool judge(const Tuple& server, const SipMessage& response, const Circumstances& circumstances);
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
