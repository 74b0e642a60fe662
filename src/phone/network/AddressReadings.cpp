#include "AddressReadings.h"

#include <algorithm>
#include <map>
#include <utility>

namespace Orvane {
namespace {

constexpr int kSettledReadings = 5;
/// After so many readings in which something went on changing, the rest is reported.
constexpr int kPatientReadings = 5 * kSettledReadings;

}  // namespace

AddressReadings::Report AddressReadings::add(LocalAddresses reading, bool hasPaused,
                                             bool hasTurned) {
    const bool hasChanged = reading != latest();
    mReadings.push_back(std::move(reading));
    if (mReadings.size() > kSettledReadings + 1) mReadings.pop_front();
    if (hasPaused || hasTurned) {
        mIsNews = true;
        mWaited = std::min(mWaited, kPatientReadings - kSettledReadings);
    }
    const bool wasWoken = mState == State::Woken;
    // Who is woken for a call has to be reached soon. First all is read that has waited.
    const bool isWoken =
        hasPaused && !hasTurned && !hasChanged && mState != State::Settling && !latest().empty();
    // While addresses settle, the system turns because of them: that does not begin anew.
    const bool isTurnAlone = hasTurned && mState == State::Settled;
    if (isWoken) {
        mState = State::Woken;
    } else if (hasPaused || hasChanged || isTurnAlone) {
        mState = State::Settling;
        mUnchanged = 0;
    } else if (mState == State::Settled) {
        mWaited = 0;
        return Report::None;
    } else if (wasWoken || ++mUnchanged == kSettledReadings) {
        mState = State::Settled;
    }
    const bool isPatient = ++mWaited <= kPatientReadings;
    if (mState != State::Settled && isPatient) return Report::None;
    // Behind a pause the network may still go, and come back with the same addresses.
    return std::exchange(mIsNews, wasWoken) ? Report::Anyway : Report::Changes;
}

LocalAddresses AddressReadings::settled(const LocalAddresses& known) const {
    std::map<resip::Data, std::size_t> counts;
    for (const auto& reading : mReadings) {
        for (const auto& address : reading) ++counts[address];
    }
    LocalAddresses settled;
    for (const auto& [address, count] : counts) {
        if (count == mReadings.size() || known.contains(address)) settled.insert(address);
    }
    return settled;
}

}  // namespace Orvane
