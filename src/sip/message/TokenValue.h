#pragma once

#include <cstdint>

#include "WrittenValue.h"

namespace resip {

/// A word with parameters: Event, Reason, Supported, Subscription-State and many more.
class TokenValue : public WrittenValue {
public:
    TokenValue() noexcept;
    explicit TokenValue(std::string_view text);
    explicit TokenValue(Received text);

    std::string_view value() const noexcept;
    void setValue(std::string_view value);

    /// The word alone, without case.
    friend bool operator==(const TokenValue& a, std::string_view value) noexcept;

private:
    void cut();
};

/// A Call-ID, with parameters where it names a dialog: Replaces, Join, Target-Dialog.
class CallIdValue : public TokenValue {
public:
    using TokenValue::TokenValue;
};

/// A number with parameters: Expires, Max-Forwards, Session-Expires.
class UIntValue : public TokenValue {
public:
    UIntValue() noexcept = default;
    explicit UIntValue(std::uint32_t number) { setNumber(number); }
    explicit UIntValue(Received text);  ///< throws a ParseException

    /// One that was too large is the largest; 0 when none was set.
    std::uint32_t number() const noexcept;
    void setNumber(std::uint32_t number) { setValue(std::to_string(number)); }

private:
    using TokenValue::setValue;
};

/// A URI with parameters, kept as it is written: Alert-Info, Call-Info, Error-Info.
class UriValue : public TokenValue {
public:
    using TokenValue::TokenValue;
    Data uriText() const;  ///< without the brackets
};

/// A whole line: Subject, User-Agent, Date.
class StringValue : public WrittenValue {
public:
    StringValue() noexcept;
    explicit StringValue(std::string_view text);
    explicit StringValue(Received text);

    std::string_view value() const noexcept { return text(); }
    void setValue(std::string_view value);
};

}  // namespace resip
