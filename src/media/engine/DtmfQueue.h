#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace webrtc {
inline namespace engine {

/// Digits that wait until those before them are over, 100 ms apart. Those in band wait for any
/// other tone as well. Any thread.
class DtmfQueue {
public:
    struct Digit {
        int event = 0;
        bool outOfBand = false;
        int ms = 0;
        int attenuationDb = 0;
        bool isHeardHere = false;
    };

    void add(const Digit& digit);
    void clear();

    /// The digit whose time has come. `isSounding`: a tone in band is on.
    std::optional<Digit> next(std::int64_t nowMs, bool isSounding);

private:
    std::mutex mMutex;
    std::deque<Digit> mDigits;
    std::int64_t mReadyMs = 0;  // for the next digit
    std::int64_t mQuietMs = 0;  // for the next in band
};

}  // namespace engine
}  // namespace webrtc
