#pragma once

#include <memory>
#include <string>

#include "../file/FilePlayer.h"
#include "../file/FileSink.h"
#include "AudioDevice.h"
#include "BlockClock.h"

namespace webrtc {
inline namespace engine {

/// Hears a WAV file, over and over, and writes what it plays to another. Without a name, or when
/// the file cannot be read, there is silence.
class FileDevice final : public AudioDevice {
public:
    FileDevice(std::string input, std::string output, ModuleThread& files)
        : mInput(std::move(input)), mOutput(std::move(output)), mFiles(files) {}

    int start(Direction direction, Client& client) override;
    void stop(Direction direction) override;
    std::vector<Info> list(Direction direction) const override;
    int choose(Direction, int index) override { return index <= 0 ? 0 : -1; }

private:
    const std::string mInput, mOutput;
    ModuleThread& mFiles;
    std::unique_ptr<FilePlayer> mPlayer;
    std::unique_ptr<FileSink> mSink;  // one file for all times it plays
    BlockClock mRecord, mPlayout;
};

}  // namespace engine
}  // namespace webrtc
