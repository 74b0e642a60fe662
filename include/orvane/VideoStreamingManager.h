/*
 * Applies ORVANE_ABSENT_MANAGER to VideoStreamingManager and Phone, inside Orvane::VideoStreaming.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::VideoStreaming {

ORVANE_ABSENT_MANAGER(VideoStreamingManager, Phone);

}  // namespace Orvane::VideoStreaming
