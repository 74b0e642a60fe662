#pragma once

#include "Usage.h"

namespace resip {

/// The usage that a peer's first request begins. Null: nobody here takes such requests.
Usage* makeServerUsage(DialogSet& set, const SipMessage& request);

}  // namespace resip
