#include "asio_error_code.h"

#include <ostream>

namespace reTurn {

std::ostream& operator<<(std::ostream& out, const asio_error_code& error) {
    return out << "asio_error_code error type: " << error.value
               << ", sockErrCode: " << error.socketError;
}

}  // namespace reTurn
