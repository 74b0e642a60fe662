/*
 * Gathers packet numbers with their arrival times and turns them into the body of one feedback.
 * take empties the list, sorts it by number across the wrap, includes the gap since the last
 * feedback and writes a header, two bits for each number and a time for each that came. mNext and
 * mCount link one feedback to the next.
 */
#include "ArrivalLog.h"

#include <algorithm>

#include "base/ByteWriter.h"

namespace webrtc {
inline namespace engine {
namespace {

constexpr std::size_t kMostArrivals = 300;  // a feedback is one packet
constexpr int kMostNumbers = 1000;
constexpr int kReferenceMs = 64, kTicksPerMs = 4;

}  // namespace

void ArrivalLog::add(std::uint16_t number, std::int64_t nowMs) {
    if (mArrivals.size() < kMostArrivals) mArrivals.push_back({number, nowMs});
}

std::vector<std::uint8_t> ArrivalLog::take() {
    if (mArrivals.empty()) return {};
    auto arrivals = std::exchange(mArrivals, {});
    const auto distance = [](std::uint16_t from, std::uint16_t to) {
        // The sign carries the order over the wrap: from 65535, 0 is 1 ahead and 65534 is 1
        // behind.
        return static_cast<std::int16_t>(to - from);
    };
    const std::uint16_t any = arrivals.front().number;
    // Stable, so that of a number that came twice the earlier arrival stays in front and is the
    // one told.
    std::stable_sort(arrivals.begin(), arrivals.end(), [&](const auto& a, const auto& b) {
        return distance(any, a.number) < distance(any, b.number);
    });
    // What is missing before the first is told, too, unless the numbers have jumped.
    std::uint16_t first = arrivals.front().number;
    const int missing = mNext ? distance(*mNext, first) : 0;
    if (missing > 0 && missing < kMostNumbers / 2) first = *mNext;
    std::erase_if(arrivals, [&](const auto& arrival) {
        return static_cast<std::uint16_t>(arrival.number - first) >= kMostNumbers;
    });
    const auto count = static_cast<std::uint16_t>(arrivals.back().number - first + 1);
    mNext = static_cast<std::uint16_t>(first + count);

    constexpr std::size_t kHeader = 8, kPadding = 3;
    std::vector<std::uint8_t> body(kHeader + 2 * (count / 7U + 1) + 2 * arrivals.size() + kPadding);
    resip::ByteWriter out(body);
    const std::int64_t reference = arrivals.front().ms / kReferenceMs;
    out.u16(first);
    out.u16(count);
    out.u24(static_cast<std::uint32_t>(reference & 0xffffff));
    out.u8(mCount++);

    // Two bits for each number, seven in a chunk: 2 for one that came, with its time in 16 bits.
    std::vector<std::int64_t> times;
    auto next = arrivals.begin();
    for (unsigned number = 0; number < count;) {
        // These two ones end up as the top bits: three numbers that all came give 0xEA00. Numbers
        // past the count match no arrival and stay 0.
        std::uint32_t chunk = 0b11;
        for (int i = 0; i < 7; ++i, ++number) {
            const auto wanted = static_cast<std::uint16_t>(first + number);
            const bool came = next != arrivals.end() && next->number == wanted;
            if (came) times.push_back(next->ms);
            while (next != arrivals.end() && next->number == wanted) ++next;  // also twice
            chunk = chunk << 2 | (came ? 2 : 0);
        }
        out.u16(chunk);
    }
    std::int64_t before = reference * kReferenceMs;
    for (const std::int64_t ms : times) {
        // Quarters of a millisecond since the arrival before, the first since the reference: 1000
        // and 1010 ms with a reference of 15, which is 960 ms, give 160 and 40. Packets that
        // overtook each other give negative steps.
        out.u16(static_cast<std::uint32_t>(kTicksPerMs * (ms - std::exchange(before, ms))));
    }
    while (out.size() % 4 != 0) out.u8(0);
    body.resize(out.size());
    return body;
}

}  // namespace engine
}  // namespace webrtc
