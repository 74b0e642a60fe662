#pragma once

namespace Orvane::BuildInfo {

extern const char* const kVersion;
/// Stands at the head of each line that callback logging delivers.
inline constexpr const char kBuildStamp[] = "131592";

/// What this build is, as a JSON document.
const char* document();

}  // namespace Orvane::BuildInfo
