/*
 * Applies ORVANE_ABSENT_MANAGER to TeradiciAudio, with the forward-declared MediaManager as second
 * argument.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Media {

class MediaManager;

ORVANE_ABSENT_MANAGER(TeradiciAudio, MediaManager);

}  // namespace Orvane::Media
