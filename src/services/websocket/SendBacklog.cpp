/*
 * Counts the messages that wait to be sent and gives up lines while their sum exceeds the limit.
 */
#include "SendBacklog.h"

namespace Orvane::WebSocket {
namespace {

constexpr std::size_t kMost = 128'000'000;
constexpr std::size_t kPerMessage = 256;  // what an empty one takes

}  // namespace

std::shared_ptr<void> SendBacklog::add(Line& line, std::size_t size) {
    // A message of 1000 bytes counts as 1256, so that many empty ones add up too.
    const auto message = mMessages.insert(mMessages.end(), {&line, size + kPerMessage});
    mSize += message->size;
    // Holding self keeps the list alive until the last message is released.
    return {nullptr, [self = shared_from_this(), message](void*) {
                self->mSize -= message->size;
                self->mMessages.erase(message);
            }};
}

bool SendBacklog::isTooMuch() const {
    return mSize > kMost;
}

void SendBacklog::relieve() {
    while (isTooMuch()) mMessages.front().line->giveUp();
}

}  // namespace Orvane::WebSocket
