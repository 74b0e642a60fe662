#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace webrtc {
inline namespace engine {

/// When each packet of a peer arrived. Browsers measure the line by that, and by nothing else: they
/// would fill every queue on the way. Belongs to one thread at a time.
class ArrivalLog {
public:
    void add(std::uint16_t number, std::int64_t nowMs);

    /// What came since the last time, and what did not: the body of a transport-wide feedback
    /// (draft-holmer-rmcat-transport-wide-cc-extensions-01, 3.1). Empty when nothing came.
    std::vector<std::uint8_t> take();

private:
    struct Arrival {
        std::uint16_t number;
        std::int64_t ms;
    };
    std::vector<Arrival> mArrivals;
    std::optional<std::uint16_t> mNext;  // behind the last that was told of
    std::uint8_t mCount = 0;             // of feedbacks
};

}  // namespace engine
}  // namespace webrtc
