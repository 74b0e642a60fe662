#pragma once

#include <cstdint>
#include <map>
#include <optional>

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
    /// Where the last REGISTER was accepted, or wants a login, until a request to it stays without
    /// any answer. The others follow it there: what is registered elsewhere cannot call from here.
    const std::optional<Tuple>& home() const noexcept { return mHome; }
    /// It has left a call without any answer, and has said nothing since.
    bool isInDoubt(const Tuple& tuple) const noexcept { return mInDoubt == tuple; }
    void clear();
    /// Marks go with the DNS cache: clears them when this is another generation than before.
    void followCache(std::uint64_t generation);

private:
    struct Entry {
        Mark mark;
        std::uint64_t untilMs;  ///< monotonic
    };
    void judgeHome(const Tuple& server, const SipMessage& response, bool isFirstAnswer);

    std::map<Tuple, Entry> mMarks;
    std::optional<Tuple> mHome;
    std::optional<Tuple> mInDoubt;
    std::uint64_t mGeneration = 0;
};

}  // namespace resip
