/*
 * Keeps recorders by number and hands each block to all of them. A change of the map needs both
 * mutexes, an audio thread only its own, so the two audio sides do not wait for each other here.
 */
#include "Recorders.h"

namespace webrtc {
inline namespace engine {

FileRecorder* Recorders::find(int id) const {
    const auto recorder = mRecorders.find(id);
    return recorder == mRecorders.end() ? nullptr : recorder->second.get();
}

void Recorders::add(int id, std::unique_ptr<FileRecorder> recorder) {
    // The node is allocated before the locks, and `merge` only relinks it. When the number is
    // already in use, the new recorder stays in `added` and ends after the locks are released.
    decltype(mRecorders) added;
    added.emplace(id, std::move(recorder));
    const std::scoped_lock lock(mSending, mReceiving);
    mRecorders.merge(added);
}

void Recorders::remove(int id) {
    decltype(mRecorders)::node_type removed;  // ends without a lock: it has a file to finish
    const std::scoped_lock lock(mSending, mReceiving);
    removed = mRecorders.extract(id);
}

void Recorders::detach(Channel& channel) {
    // Needs no lock to walk the map, since only the owner's thread changes it.
    for (const auto& [id, recorder] : mRecorders) recorder->detach(channel);
}

void Recorders::microphone(BlockView block) {
    const std::lock_guard lock(mSending);
    for (const auto& [id, recorder] : mRecorders) recorder->microphone(block);
}

void Recorders::received(const Channel& channel, BlockView block) {
    const std::lock_guard lock(mReceiving);
    for (const auto& [id, recorder] : mRecorders) recorder->received(channel, block);
}

void Recorders::endOfReceived() {
    const std::lock_guard lock(mReceiving);
    for (const auto& [id, recorder] : mRecorders) recorder->endOfReceived();
}

}  // namespace engine
}  // namespace webrtc
