#include "BaseException.h"

#include <ostream>

namespace resip {
namespace {

Data withoutFolder(std::string_view file) {
    return file.substr(file.find_last_of('/') + 1);
}

}  // namespace

BaseException::BaseException(Data message, CodePlace place)
    : mMessage(std::move(message)),
      mText(withoutFolder(place.file) + ":" + Data(place.line) + ": " + mMessage) {}

std::ostream& operator<<(std::ostream& out, const BaseException& error) {
    return out << error.name() << " at " << error.what();
}

}  // namespace resip
