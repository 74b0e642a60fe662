#include "PeerWatch.h"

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
    if (mState == State::Silent && mSocket->isRefusedBy(mPeer)) {
        LOG_AT(Warning, FLOWMANAGER, "nobody listens any more at " << mPeer);
        mSocket->noteRefusals(false);
        return mOnGone();
    }
    mSocket->noteRefusals(mState == State::Silent);
    if (mState == State::Heard) mState = State::Silent;  // until the next packet
    wait();
}

}  // namespace flowmanager
