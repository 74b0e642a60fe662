#include "Usage.h"

#include "DumCore.h"

namespace resip {

Usage::Usage(DialogSet& set) : mSet(set), mTimers(std::make_shared<std::map<int, unsigned>>()) {}

Usage::~Usage() {
    core().forget(*this);
}

DumCore& Usage::core() const {
    return mSet.core();
}

void Usage::sendRequest(const std::shared_ptr<SipMessage>& request) {
    core().sendRequest(request, *this);
}

void Usage::sendResponse(const std::shared_ptr<SipMessage>& response) {
    core().sendResponse(response);
}

void Usage::startTimer(int timer, std::uint64_t ms) {
    const unsigned serial = ++(*mTimers)[timer];
    core().startTimer(*this, mTimers, timer, serial, ms);
}

void Usage::stopTimer(int timer) {
    ++(*mTimers)[timer];
}

std::uint64_t Usage::refreshAfterMs(std::uint32_t seconds) {
    if (seconds > 50) return seconds * 900ull;
    return (seconds > 5 ? seconds - 5 : 1) * 1000ull;
}

void Usage::finish() {
    mFinished = true;
    core().mayBeOver(mSet);
}

}  // namespace resip
