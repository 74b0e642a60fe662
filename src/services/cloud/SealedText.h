#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Orvane::CloudConnector {

/// The text as a JSON string, with its quotes.
std::string quoted(std::string_view text);

/// Base64 of the text, sealed for the owner of the key. Nothing when the key does not serve.
std::optional<std::string> sealed(const std::string& text, const std::string& publicKey);

}  // namespace Orvane::CloudConnector
