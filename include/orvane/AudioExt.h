#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Media {

class MediaManager;

ORVANE_ABSENT_MANAGER(AudioExt, MediaManager);

}  // namespace Orvane::Media
