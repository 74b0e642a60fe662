#pragma once

namespace Orvane {

/// What an operation returns that could not do what it was asked for: 0x80000001. 0 says that it
/// did, or that the outcome follows as an event.
inline constexpr int kFailed = static_cast<int>(0x80000001);

}  // namespace Orvane
