#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Orvane::Sessions {

/// How a session description names a file: `name:"plan.pdf" type:application/pdf size:4092`
/// (RFC 5547 6).
struct FileSelector {
    std::string name;                   ///< any text; "" when there is none
    std::optional<std::uint64_t> size;  ///< not everybody tells

    /// Nothing when it cannot be read.
    static std::optional<FileSelector> parse(std::string_view text);
    std::string text() const;
};

}  // namespace Orvane::Sessions
