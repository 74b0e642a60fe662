#pragma once

#include <exception>
#include <iosfwd>

#include "Data.h"

namespace resip {

/// Root of what the library throws inside. At the edge of a room it becomes an event or a code.
class BaseException : public std::exception {
public:
    BaseException(Data message, const char* file, int line);

    virtual const char* name() const noexcept { return "BaseException"; }
    const char* what() const noexcept override { return mText.c_str(); }
    const Data& message() const noexcept { return mMessage; }

private:
    Data mMessage;
    Data mText;  ///< file:line and the message
};

std::ostream& operator<<(std::ostream& out, const BaseException& error);

/// Text that does not follow its grammar.
class ParseException : public BaseException {
public:
    using BaseException::BaseException;
    const char* name() const noexcept override { return "ParseException"; }
};

}  // namespace resip
