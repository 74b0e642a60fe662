#pragma once

#include <deque>
#include <memory>

#include "reactor/DeadlineTimer.h"
#include "sip/dialog/PagerMessage.h"
#include "sip/message/Contents.h"

namespace Orvane {
namespace SipInstantMessage {

/// Messages on their way out, in their order. Only some are under way at a time: servers lose what
/// comes too fast, hang up on it, or answer when its sender has given it up.
class Outbox final : private resip::DeadlineTimerHandler {
public:
    explicit Outbox(resip::Reactor* reactor) : mPatience(reactor) {}

    void send(resip::ClientPagerMessageHandle pager, std::unique_ptr<resip::Contents> contents);
    /// Of one that has been sent.
    void onOutcome();
    void clear();

private:
    struct Message {
        resip::ClientPagerMessageHandle pager;
        std::unique_ptr<resip::Contents> contents;
    };

    void sendSome();
    /// Those who do not answer hold up nobody else.
    void onTimer(unsigned short, void*) override;

    static constexpr int kMostUnderway = 50;

    int mRoom = kMostUnderway;  ///< for so many more
    std::deque<Message> mWaiting;
    resip::DeadlineTimer mPatience;  ///< while any wait
};

}  // namespace SipInstantMessage
}  // namespace Orvane
