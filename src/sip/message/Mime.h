#pragma once

#include <string_view>

#include "WrittenValue.h"

namespace resip {

/// A media type. Made from two texts it writes the subtype exactly as it was given, parameters and
/// all; read from a message, type, subtype and parameters are apart.
class Mime : public WrittenValue {
public:
    Mime() noexcept;
    Mime(std::string_view type, std::string_view subtype);
    explicit Mime(Received text);

    std::string_view type() const noexcept;
    std::string_view subtype() const noexcept;

    /// Type and subtype, without case.
    friend bool operator==(const Mime& a, const Mime& b) noexcept;
    friend bool operator<(const Mime& a, const Mime& b) noexcept;

private:
    enum Part { kType, kSubtype };  ///< `text`, `/plain`
};

}  // namespace resip
