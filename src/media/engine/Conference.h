#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "Block.h"
#include "Limiter.h"

namespace webrtc {
inline namespace engine {

/// Lets channels hear each other: a member sends the microphone and all that the other members of
/// its group receive, never its own sound.
///
/// What members receive comes on the playout thread and leaves on the record thread. The two clocks
/// drift apart; a block too many or too few costs a cross-fade, not a click.
class Conference {
public:
    Conference();
    ~Conference();

    // The owner's thread.
    void join(int channel, int group);
    void leave(int channel);
    bool has(int channel) const { return mMembers.count(channel) != 0; }

    /// The playout thread: what a channel has received.
    void received(int channel, BlockView block);

    // The record thread.

    /// Takes one block from every member and makes the groups' sums, once for all.
    void nextBlock();

    /// Adds to what a channel is about to send what it is to hear of the others.
    void addOthers(int channel, MutableBlockView block);

private:
    struct Member;
    struct Group {
        WideBlock sum{};
        int members = 0;
    };
    using Members = std::map<int, std::unique_ptr<Member>>;
    using Groups = std::map<int, Group>;

    // The owner changes the maps under both locks; each audio thread holds its own.
    std::mutex mPlayout, mRecord;
    Members mMembers;
    Groups mGroups;
};

}  // namespace engine
}  // namespace webrtc
