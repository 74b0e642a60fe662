#pragma once

#include <algorithm>
#include <chrono>
#include <cstring>
#include <fstream>
#include <iterator>
#include <thread>

#include "Pitch.h"
#include "Program.h"
#include "TestFolder.h"

namespace webrtc {

/// How much of what a sink plays now is of one pitch, most of the time: a busy machine makes holes.
/// -1 when it plays nothing.
inline double pitchOf(const std::string& sink, double hertz) {
    constexpr std::size_t kEnough = 28'800, kLooked = 14'400;  // samples: what was before goes by
    const TestFolder folder;
    const std::string file = folder / "heard";
    const resip::Program parec(
        {"sh", "-c",
         "exec parec --latency-msec=20 --rate=48000 --channels=1 --format=s16le "
         "--device=" +
             sink + ".monitor >" + file});
    std::string bytes;
    for (int i = 0; i < 100 && bytes.size() < 2 * kEnough; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::ifstream stream(file, std::ios::binary);
        bytes.assign(std::istreambuf_iterator<char>(stream), {});
    }
    if (bytes.size() < 2 * kEnough) return -1;
    std::vector<std::int16_t> sound(kLooked);
    std::memcpy(sound.data(), bytes.data() + (bytes.size() / 2 - kLooked) * 2, 2 * kLooked);
    std::vector<double> shares;
    constexpr std::size_t kPiece = 960;
    for (std::size_t at = 0; at < kLooked; at += kPiece) {
        shares.push_back(resip::pitch(std::span(sound).subspan(at, kPiece), 48'000, hertz));
    }
    std::sort(shares.begin(), shares.end());
    return shares[shares.size() / 2];
}

}  // namespace webrtc
