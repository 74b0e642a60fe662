#include "PeerWatch.h"

#include <utility>

#include "DatagramSocket.h"
#include "TransportLog.h"

namespace flowmanager {
namespace {

constexpr std::uint32_t kTickMs = 2000;

}  // namespace

PeerWatch::PeerWatch(resip::Reactor& reactor, std::shared_ptr<DatagramSocket> socket,
                     const resip::GenericIPAddress& peer, std::function<void()> onGone)
    : mSocket(std::move(socket)), mPeer(peer), mOnGone(std::move(onGone)), mTimer(&reactor) {
    wait();
}

PeerWatch::~PeerWatch() {
    mSocket->noteRefusals(false);
}

void PeerWatch::wait() {
    mTimer.expires_from_now(kTickMs);
    mTimer.async_wait(this, 0, nullptr);
}

void PeerWatch::onTimer(unsigned short, void*) {
    const bool isRefused = mState == State::Silent && mSocket->isRefusedBy(mPeer);
    if (isRefused && std::exchange(mWasRefused, true)) {
        LOG_AT(Warning, FLOWMANAGER, "nobody listens any more at " << mPeer);
        mSocket->noteRefusals(false);
        return mOnGone();
    }
    // A peer that has tried another port, and could not tell us, takes a moment to come back.
    mSocket->noteRefusals(mState == State::Silent && !isRefused);
    if (mState == State::Heard) mState = State::Silent;  // until the next packet
    wait();
}

}  // namespace flowmanager
