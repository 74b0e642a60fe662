#pragma once

namespace Orvane {

/// What a public operation returns when it could not do what it was asked for; 0 says that it did.
inline constexpr int kFailed = static_cast<int>(0x80000001);

}  // namespace Orvane
