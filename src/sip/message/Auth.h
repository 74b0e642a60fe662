#pragma once

#include <string_view>
#include <vector>

#include "WrittenValue.h"

namespace resip {

/// Credentials or a challenge: a scheme and parameters, in the order in which they were set.
class Auth {
public:
    Auth() = default;
    explicit Auth(std::string_view scheme) { setScheme(scheme); }
    explicit Auth(Received text);  ///< throws a ParseException

    const Data& scheme() const noexcept { return mScheme; }  ///< "" in an Authentication-Info
    void setScheme(std::string_view scheme);

    bool hasParam(std::string_view name) const noexcept { return find(name); }
    Data param(std::string_view name) const;  ///< without quotes; "" when there is none
    /// Quotes the value or not, as RFC 7616 wants it for that name.
    void setParam(std::string_view name, std::string_view value);
    void removeParam(std::string_view name);
    const std::vector<Parameter>& params() const noexcept { return mParameters; }

    std::string text() const;

private:
    const Parameter* find(std::string_view name) const noexcept;

    Data mScheme;
    std::vector<Parameter> mParameters;
};

std::ostream& operator<<(std::ostream& out, const Auth& auth);

}  // namespace resip
