#pragma once

#include <deque>
#include <set>

#include "base/Data.h"

namespace Orvane {

using LocalAddresses = std::set<resip::Data>;

/// The latest readings of the machine's addresses. Tells when they are worth a report.
///
/// Addresses come and go in bursts, while an adapter starts or a VPN connects: a change is reported
/// once five readings in a row have found it unchanged. Where some always come and go, as those of
/// containers do, the others are not kept waiting for them.
class AddressReadings {
public:
    enum class Report {
        None,
        Changes,  ///< if there are any
        Anyway,   ///< something has happened, even if it led back to the same addresses
    };

    explicit AddressReadings(const LocalAddresses& first) : mReadings{first} {}

    const LocalAddresses& latest() const { return mReadings.back(); }
    /// `hasPaused`: nothing has run for long before this reading. `hasTurned`: the system sends by
    /// another way now. Both may leave the addresses as they are.
    Report add(LocalAddresses reading, bool hasPaused, bool hasTurned);
    /// What all readings say. An address that only some of them have counts as it did in `known`.
    LocalAddresses settled(const LocalAddresses& known) const;

private:
    enum class State {
        Settled,
        Woken,  ///< by a pause that has changed nothing else: one reading more is enough
        Settling,
    };

    std::deque<LocalAddresses> mReadings;
    State mState = State::Settled;
    int mUnchanged = 0;   ///< readings in a row, while Settling
    int mWaited = 0;      ///< readings since all was quiet
    bool mIsNews = true;  ///< see Report::Anyway
};

}  // namespace Orvane
