#pragma once

#include <cstdint>
#include <string_view>

#include "base/Data.h"

namespace resip {

/// Parameters follow one of two grammars: in a URI a value is escaped with %XX, behind a header's
/// value it is quoted.
enum class ParameterGrammar : std::uint8_t { Uri, Header };

/// The value behind its quotes or escapes.
Data decodeParameter(ParameterGrammar grammar, std::string_view written);

/// A token stays bare and text that is already in quotes stays as it is. Throws a ParseException
/// for what must not get into a message.
Data encodeParameter(ParameterGrammar grammar, std::string_view value);

/// Whether a standard that the stack follows defines the parameter. Feature tags are not known.
bool isKnownParameter(ParameterGrammar grammar, std::string_view name) noexcept;

}  // namespace resip
