#pragma once

#include <vector>

#include "Channel.h"

namespace webrtc {
inline namespace engine {

/// Which channels send on what others receive. The owner's thread.
class PassthroughLinks {
public:
    /// What is linked already stays so.
    void add(Channel& receiver, Channel& sender);
    void remove(Channel& receiver, Channel& sender);

    /// Takes an ending channel out on both sides.
    void remove(Channel& channel);

    /// A payload passes only between equal codecs: call it after a change of one.
    void updateCodecs(Channel& channel);

private:
    struct Link {
        Channel* receiver;
        Channel* sender;
    };
    static void connect(const Link& link);
    template <class Predicate>
    void removeIf(Predicate matches);

    std::vector<Link> mLinks;
};

}  // namespace engine
}  // namespace webrtc
