#pragma once

#include <functional>
#include <memory>

#include "base/GenericIPAddress.h"
#include "reactor/DeadlineTimer.h"

namespace flowmanager {

class DatagramSocket;

/// Notices when nobody listens any more where the peer was heard: a relay of his provider has been
/// started anew, or he has. Lives on the reactor.
///
/// Silence alone means nothing, since he may be muted. But then his port is open still.
class PeerWatch final : private resip::DeadlineTimerHandler {
public:
    /// `onGone` may end the watch. It comes once, and never for a peer who was not heard.
    PeerWatch(resip::Reactor& reactor, std::shared_ptr<DatagramSocket> socket,
              const resip::GenericIPAddress& peer, std::function<void()> onGone);
    ~PeerWatch();

    void onHeard() {
        mState = State::Heard;
        mWasRefused = false;
    }

private:
    enum class State { Unheard, Heard, Silent };

    void onTimer(unsigned short, void*) override;
    void wait();

    const std::shared_ptr<DatagramSocket> mSocket;
    const resip::GenericIPAddress mPeer;
    const std::function<void()> mOnGone;
    State mState = State::Unheard;
    bool mWasRefused = false;  ///< since he was heard
    resip::DeadlineTimer mTimer;
};

}  // namespace flowmanager
