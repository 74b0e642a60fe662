/*
 * Lets a master profile be streamed into the log, wrapped in InLines.
 */
#pragma once

#include "base/RecordLog.h"

namespace resip {
class MasterProfile;
}

namespace Orvane {
namespace SipAccount {

std::ostream& operator<<(std::ostream& out, const InLines<resip::MasterProfile>& profile);

}  // namespace SipAccount
}  // namespace Orvane
