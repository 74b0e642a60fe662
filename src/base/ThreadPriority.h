#pragma once

namespace resip {

/// Puts the calling thread before others, to a `niceness` below 0 or into real time, where the user
/// may do that.
void raiseThisThread(int niceness);
void putThisThreadInRealTime();

}  // namespace resip
