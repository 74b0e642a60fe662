#pragma once

#include "WrittenValue.h"

namespace resip {

/// `code host "text"`. One that does not parse is still readable as `text()`.
class Warning : public WrittenValue {
public:
    Warning() noexcept;
    Warning(int code, std::string_view host, std::string_view phrase);
    explicit Warning(Received text);

    int code() const noexcept { return mCode; }  ///< 0 when it does not parse
    std::string_view hostName() const noexcept { return part(kHost); }
    Data phrase() const;

private:
    enum Part { kCode, kHost, kPhrase };  ///< `399 `, `host`, ` "text"`

    int mCode = 0;
};

}  // namespace resip
