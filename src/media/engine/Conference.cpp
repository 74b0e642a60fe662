/*
 * Mixes what the members of a group receive. `received` puts blocks into a member's buffer on the
 * playout thread; on the record thread `nextBlock` must run once per 10 ms, before the `addOthers`
 * calls that use its sums. The audio threads hold different locks and meet only in the
 * `DriftBuffer`.
 */
#include "Conference.h"

#include "DriftBuffer.h"

namespace webrtc {
inline namespace engine {

/// What one channel has received for the others.
struct Conference::Member {
    explicit Member(int g) : group(g) {}

    const int group;
    DriftBuffer received;
    Block block{};
    Limiter limiter;
};

Conference::Conference() = default;
Conference::~Conference() = default;

void Conference::join(int channel, int group) {
    leave(channel);
    // The map nodes are made before the locks are taken, and `merge` only relinks them, so audio
    // threads wait for no allocation.
    Members joining;
    joining.emplace(channel, std::make_unique<Member>(group));
    Groups founded;
    founded.try_emplace(group);
    const std::scoped_lock lock(mPlayout, mRecord);
    mMembers.merge(joining);
    // When the group exists already, its count stays and the spare node is freed after the locks.
    mGroups.merge(founded);
    ++mGroups.at(group).members;
}

void Conference::leave(int channel) {
    const auto member = mMembers.find(channel);
    if (member == mMembers.end()) return;
    const auto group = mGroups.find(member->second->group);
    // Declared before the lock, so that both are destroyed after it is released.
    Members::node_type left;
    Groups::node_type dissolved;
    const std::scoped_lock lock(mPlayout, mRecord);
    left = mMembers.extract(member);
    if (--group->second.members == 0) dissolved = mGroups.extract(group);
}

void Conference::received(int channel, BlockView block) {
    const std::lock_guard lock(mPlayout);
    const auto member = mMembers.find(channel);
    if (member != mMembers.end()) member->second->received.put(block);
}

void Conference::nextBlock() {
    const std::lock_guard lock(mRecord);
    for (auto& [id, group] : mGroups) group.sum.fill(0);
    for (auto& [channel, member] : mMembers) {
        // Kept, since `addOthers` must subtract exactly what went into the sum.
        member->block = member->received.take();
        addTo(mGroups.find(member->group)->second.sum, member->block);
    }
}

void Conference::addOthers(int channel, MutableBlockView block) {
    const std::lock_guard lock(mRecord);
    const auto found = mMembers.find(channel);
    if (found == mMembers.end()) return;
    Member& member = *found->second;
    const Group& group = mGroups.find(member.group)->second;
    if (group.members < 2) return;
    WideBlock sum = group.sum;
    // With 100, 200 and 300 received, the second member at microphone 50 sends 600 + 50 - 200 =
    // 450. The wide sum is brought back to 16 bits by the limiter.
    for (std::size_t i = 0; i < kBlockSize; ++i) sum[i] += block[i] - member.block[i];
    member.limiter.limit(sum, block);
}

}  // namespace engine
}  // namespace webrtc
