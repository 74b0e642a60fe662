#include "PassthroughLinks.h"

#include <algorithm>

namespace webrtc {
inline namespace engine {

void PassthroughLinks::add(Channel& receiver, Channel& sender) {
    for (const Link& link : mLinks) {
        if (link.receiver == &receiver && link.sender == &sender) return;
    }
    if (!sender.sendPath().passthrough()) {
        sender.sendPath().setPassthrough(std::make_unique<Passthrough>());
    }
    mLinks.push_back({&receiver, &sender});
    connect(mLinks.back());
}

void PassthroughLinks::connect(const Link& link) {
    const CodecInst* codec = link.receiver->bound(link.sender->sendPath().settings().codec);
    link.receiver->forwarder().add(*link.sender->sendPath().passthrough(),
                                   codec ? codec->pltype : -1);
}

template <class Predicate>
void PassthroughLinks::removeIf(Predicate matches) {
    const auto kept = std::partition(mLinks.begin(), mLinks.end(),
                                     [&](const Link& link) { return !matches(link); });
    const std::vector<Link> gone(kept, mLinks.end());
    mLinks.erase(kept, mLinks.end());
    for (const Link& link : gone) {
        link.receiver->forwarder().remove(*link.sender->sendPath().passthrough());
    }
    for (const Link& link : gone) {
        const bool isFed = std::any_of(mLinks.begin(), mLinks.end(), [&](const Link& other) {
            return other.sender == link.sender;
        });
        if (!isFed) link.sender->sendPath().setPassthrough(nullptr);
    }
}

void PassthroughLinks::remove(Channel& receiver, Channel& sender) {
    removeIf([&](const Link& l) { return l.receiver == &receiver && l.sender == &sender; });
}

void PassthroughLinks::remove(Channel& channel) {
    removeIf([&](const Link& l) { return l.receiver == &channel || l.sender == &channel; });
}

void PassthroughLinks::updateCodecs(Channel& channel) {
    for (const Link& link : mLinks) {
        if (link.receiver == &channel || link.sender == &channel) connect(link);
    }
}

}  // namespace engine
}  // namespace webrtc
