#include "Passthrough.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

void Passthrough::add(const RtpPacket& packet) {
    const std::lock_guard lock(mMutex);
    if (packet.payload.size() > std::tuple_size_v<decltype(Payload::bytes)>) return;
    if (mAdded - mTaken == mPayloads.size()) ++mTaken;
    Payload& payload = mPayloads[mAdded++ % mPayloads.size()];
    payload.timestamp = packet.timestamp;
    payload.marker = packet.marker;
    payload.size = packet.payload.size();
    std::copy(packet.payload.begin(), packet.payload.end(), payload.bytes.begin());
}

std::size_t Passthrough::due() {
    constexpr std::size_t kRoom = 4;  // above a queue that was full at first
    const std::lock_guard lock(mMutex);
    const std::size_t waiting = mAdded - mTaken;
    if (mDepth == 0) mDepth = waiting == mPayloads.size() ? waiting - kRoom : waiting;
    return waiting > mDepth ? waiting - mDepth : std::min<std::size_t>(waiting, 1);
}

bool Passthrough::take(Payload& payload) {
    const std::lock_guard lock(mMutex);
    if (mAdded == mTaken) return false;
    payload = mPayloads[mTaken++ % mPayloads.size()];
    return true;
}

bool Passthrough::hasBegun() const {
    const std::lock_guard lock(mMutex);
    return mAdded != 0;
}

}  // namespace engine
}  // namespace webrtc
