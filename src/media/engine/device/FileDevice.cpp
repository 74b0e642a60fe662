/*
 * Plays the part of a sound card with two WAV files. One clock passes blocks from the input to the
 * client, the other takes blocks from the client and gives them to the sink. Player and sink are
 * made before the clock that uses them starts.
 */
#include "FileDevice.h"

#include "../file/WavReader.h"

namespace webrtc {
inline namespace engine {

int FileDevice::start(Direction direction, Client& client) {
    if (direction == Record) {
        constexpr std::size_t kAhead = 100;
        if (auto wav = WavReader::open(mInput)) {
            mPlayer = std::make_unique<FilePlayer>(std::move(wav), true, 1, kAhead);
        }
        mRecord.start("VoiceRecord", [this, &client] {
            // Zeroed, so that the client gets silence when there is no player.
            Block block{};
            if (mPlayer) mPlayer->next(block);
            client.recorded(block, 0);
        });
    } else {
        // The sink survives a stop, so a later start goes on in the same file instead of creating
        // it again.
        if (!mSink && !mOutput.empty()) {
            if (auto wav = WavWriter::create(mOutput, kSampleRate)) {
                mSink = std::make_unique<FileSink>(std::move(wav), mFiles);
            }
        }
        mPlayout.start("VoicePlayout", [this, &client] {
            Block block;
            client.playout(block, 0);
            if (mSink) mSink->write(block);
        });
    }
    return 0;
}

void FileDevice::stop(Direction direction) {
    if (direction == Record) {
        // The thread has to end first, as its function still uses the player.
        mRecord.stop();
        mPlayer.reset();
    } else {
        mPlayout.stop();
    }
}

std::vector<AudioDevice::Info> FileDevice::list(Direction direction) const {
    return {{direction == Record ? mInput : mOutput, "", "", true}};
}

}  // namespace engine
}  // namespace webrtc
