#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "FileRecorder.h"

namespace webrtc {
inline namespace engine {

/// The recorders of an engine, by the numbers that the application gives them.
class Recorders {
public:
    // The owner's thread.

    /// Null when there is none.
    FileRecorder* find(int id) const;
    void add(int id, std::unique_ptr<FileRecorder> recorder);
    void remove(int id);

    /// Takes an ending channel out of all.
    void detach(Channel& channel);

    /// The record thread, when the channels have their voices.
    void microphone(BlockView block);

    // The playout thread.
    void received(const Channel& channel, BlockView block);
    void endOfReceived();

private:
    // The owner changes the map under both locks; each audio thread holds its own for a block.
    std::mutex mSending, mReceiving;
    std::map<int, std::unique_ptr<FileRecorder>> mRecorders;
};

}  // namespace engine
}  // namespace webrtc
