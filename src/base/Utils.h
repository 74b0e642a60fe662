#pragma once

#include <cstdint>
#include <optional>

namespace Orvane::Utils {

void sleepMs(unsigned int milliseconds);

/// Since 1970-01-01 UTC.
std::int64_t currentTimeMillis();

/// Whether the directory exists afterwards.
bool createDirectory(const char* path, bool withParents);

/// The event codes 0 to 15 of the characters "0123456789*#ABCD" (RFC 4733). What has no counterpart
/// must be refused: as a digit it would dial something else.
std::optional<char> dtmfCodeToChar(unsigned int code);
std::optional<unsigned int> dtmfCharToCode(char character);

}  // namespace Orvane::Utils
