/*
 * Leaves AudioTransManager wholly to ORVANE_ABSENT_MANAGER, with Phone as second argument.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::AudioTrans {

ORVANE_ABSENT_MANAGER(AudioTransManager, Phone);

}  // namespace Orvane::AudioTrans
