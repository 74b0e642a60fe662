/*
 * Number parsing that throws as `std::stoi` does, and a bounded copy, both on top of the C
 * library.
 */
#include <orvane/TextFunctions.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <stdexcept>

int orv_stoi(const char* text) {
    using Limits = std::numeric_limits<int>;
    char* end = nullptr;
    // `strtol` sets errno on overflow but never clears it, so an old ERANGE would look like a new
    // one.
    errno = 0;
    const long value = std::strtol(text, &end, 10);
    if (end == text) throw std::invalid_argument("invalid stoi argument");
    // Where long is wider than int, 3000000000 passes `strtol` and is caught only by the limits.
    if (errno == ERANGE || value < Limits::min() || value > Limits::max()) {
        throw std::out_of_range("stoi argument out of range");
    }
    return static_cast<int>(value);
}

char* orv_strncpy(char* destination, const char* source, unsigned int count) {
    // Shorter sources are padded with zeros; one of `count` characters or more leaves no
    // terminator.
    return std::strncpy(destination, source, count);
}
