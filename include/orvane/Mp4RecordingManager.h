#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Mp4Recording {

ORVANE_ABSENT_MANAGER(Mp4RecordingManager, Phone);

}  // namespace Orvane::Mp4Recording
