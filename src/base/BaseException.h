#pragma once

#include <exception>
#include <iosfwd>

#include "Data.h"

namespace resip {

/// A place in the source. As a default argument it is where the call stands.
struct CodePlace {
    const char* file = __builtin_FILE();
    int line = __builtin_LINE();
};

/// Root of what the library throws inside. At the edge of a room it becomes an event or a code.
class BaseException : public std::exception {
public:
    explicit BaseException(Data message, CodePlace place = {});

    virtual const char* name() const noexcept { return "BaseException"; }
    /// The file, the line and the message.
    const char* what() const noexcept override { return mText.c_str(); }
    const Data& message() const noexcept { return mMessage; }

private:
    Data mMessage;
    Data mText;
};

std::ostream& operator<<(std::ostream& out, const BaseException& error);

/// Text that does not follow its grammar.
class ParseException : public BaseException {
public:
    using BaseException::BaseException;
    const char* name() const noexcept override { return "ParseException"; }
};

}  // namespace resip
