#include "ReadCallback.h"

#include <cxxabi.h>

#include <cstdlib>

#include "base/Log.h"

namespace resip {

void logDiscarded(const std::type_info& callback) {
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(callback.name(), nullptr, nullptr, nullptr), &std::free);
    LOG_AT(Crit, Subsystem::RESIP,
           "silently discard " << (name ? name.get() : callback.name()));
}

}  // namespace resip
