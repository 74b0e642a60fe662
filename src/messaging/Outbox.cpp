#include "Outbox.h"

#include <algorithm>
#include <utility>

namespace Orvane {
namespace SipInstantMessage {
namespace {

constexpr std::uint32_t kPatienceMs = 2000;

}  // namespace

void Outbox::send(resip::ClientPagerMessageHandle pager,
                  std::unique_ptr<resip::Contents> contents) {
    mWaiting.push_back({pager, std::move(contents)});
    if (mWaiting.size() == 1) sendSome();
}

void Outbox::onOutcome() {
    mRoom = std::min(mRoom + 1, kMostUnderway);
    sendSome();
}

void Outbox::clear() {
    mWaiting.clear();
    mRoom = kMostUnderway;
    mPatience.cancel();
}

void Outbox::sendSome() {
    for (; mRoom > 0 && !mWaiting.empty(); --mRoom) {
        Message next = std::move(mWaiting.front());
        mWaiting.pop_front();
        next.pager->page(std::move(next.contents));
    }
    if (mWaiting.empty()) return mPatience.cancel();
    mPatience.expires_from_now(kPatienceMs);
    mPatience.async_wait(this, 0, nullptr);
}

void Outbox::onTimer(unsigned short, void*) {
    mRoom = kMostUnderway;
    sendSome();
}

}  // namespace SipInstantMessage
}  // namespace Orvane
