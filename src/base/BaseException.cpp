#include "BaseException.h"

#include <ostream>

#include "Log.h"

namespace resip {

BaseException::BaseException(Data message, CodePlace place)
    : mMessage(std::move(message)),
      mText(Data(Log::fileName(place.file)) + ":" + Data(place.line) + ": " + mMessage) {}

std::ostream& operator<<(std::ostream& out, const BaseException& error) {
    return out << error.name() << " at " << error.what();
}

}  // namespace resip
