#include "SettingsChange.h"

#include "AccountRecords.h"

namespace Orvane {
namespace SipAccount {

bool needsRestart(const SipAccountSettings& from, const SipAccountSettings& to) {
    return !isSameIn(kNeedsRestart, from, to) ||
           // Other servers in the same number are taken over at the next network change.
           from.nameServers.size() != to.nameServers.size();
}

}  // namespace SipAccount
}  // namespace Orvane
