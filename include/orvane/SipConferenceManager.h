/*
 * Declares the absent manager SipConferenceManager; the name Phone comes from the include.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::SipConference {

ORVANE_ABSENT_MANAGER(SipConferenceManager, Phone);

}  // namespace Orvane::SipConference
