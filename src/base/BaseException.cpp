#include "BaseException.h"

#include <ostream>

namespace resip {
namespace {

Data withoutFolder(std::string_view file) {
    return file.substr(file.find_last_of('/') + 1);
}

}  // namespace

BaseException::BaseException(Data message, const char* file, int line)
    : mMessage(std::move(message)),
      mText(withoutFolder(file) + ":" + Data(line) + ": " + mMessage) {}

std::ostream& operator<<(std::ostream& out, const BaseException& error) {
    return out << error.name() << " at " << error.what();
}

}  // namespace resip
