/*
 * Gives one test a directory of its own: the constructor creates it, and the destructor removes it
 * with everything in it. Tones are written there as WAV files, and recordings are read back as
 * samples. Whatever a test still needs must be read before the object goes.
 */
#pragma once

#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <numbers>
#include <string>
#include <vector>

#include "media/engine/file/WavReader.h"
#include "media/engine/file/WavWriter.h"

namespace webrtc {

/// A folder for the files of one test.
class TestFolder {
public:
    TestFolder() { std::filesystem::create_directories(path); }
    ~TestFolder() { std::filesystem::remove_all(path); }

    std::string operator/(const std::string& name) const { return path / name; }

    /// A file with a tone in it.
    std::string tone(double hertz, int rate = 48000, int ms = 1000) const {
        // The 1000.0 keeps fractions: 44100 Hz for 10 ms gives 441 samples, where whole numbers
        // would give 440.
        std::vector<std::int16_t> sound(static_cast<std::size_t>(rate / 1000.0 * ms));
        for (std::size_t i = 0; i < sound.size(); ++i) {
            const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(i) / rate;
            sound[i] = static_cast<std::int16_t>(8000 * std::sin(angle));
        }
        const std::string file = *this / ("tone" + std::to_string(mTones++) + ".wav");
        WavWriter::create(file, rate)->write(sound);
        return file;
    }

    static std::vector<std::int16_t> read(const std::string& file) {
        const auto wav = WavReader::open(file);
        if (!wav) return {};
        std::vector<std::int16_t> sound, piece(48000);
        while (const std::size_t count = wav->read(piece)) {
            sound.insert(sound.end(), piece.data(), piece.data() + count);
        }
        return sound;
    }

    // The process id keeps programs apart that run at the same time, the count the folders within
    // one.
    const std::filesystem::path path =
        std::filesystem::temp_directory_path() /
        ("voice-" + std::to_string(::getpid()) + '-' + std::to_string(++sCount));

private:
    static inline int sCount = 0;
    mutable int mTones = 0;
};

}  // namespace webrtc
