// Reads whatever stands in a file as a WAV, to its end and once more.

#include <cstddef>
#include <cstdint>

#include "media/engine/file/WavReader.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using webrtc::WavReader;
    if (size == 0) return 0;
    const auto wav =
        WavReader::read(WavReader::File(::fmemopen(const_cast<std::uint8_t*>(data), size, "rb")));
    if (!wav) return 0;
    std::int16_t samples[441];
    for (int round = 0; round < 2; ++round) {
        while (wav->read(samples) != 0) {
        }
        if (!wav->cut(data[size - 1], 1000)) break;
    }
    return 0;
}
