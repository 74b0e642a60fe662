/*
 * Adds up the size of all that waits on many lines, and gives up lines, oldest entry first, while
 * the sum exceeds the limit.
 */
#include "Backlog.h"

namespace Orvane::WebSocket {
namespace {

constexpr std::size_t kMost = 128'000'000;
constexpr std::size_t kPerEntry = 256;  // what an empty message takes

}  // namespace

std::shared_ptr<void> Backlog::add(Line& line, std::size_t size) {
    const auto entry = mEntries.insert(mEntries.end(), {&line, size + kPerEntry});
    mSize += entry->size;
    // A shared_ptr runs its deleter even for null, so dropping the last copy removes the entry.
    return {nullptr, [self = shared_from_this(), entry](void*) {
                self->mSize -= entry->size;
                self->mEntries.erase(entry);
            }};
}

bool Backlog::isTooMuch() const {
    return mSize > kMost;
}

void Backlog::relieve() {
    while (isTooMuch()) mEntries.front().line->giveUp();
}

}  // namespace Orvane::WebSocket
