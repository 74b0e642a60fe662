/*
 * Writes the readable type name of a discarded callback to the debug log.
 */
#include "ReadCallback.h"

#include "base/Log.h"
#include "base/TypeName.h"

namespace resip {

void logDiscarded(const std::type_info& callback) {
    LOG_AT(Debug, Subsystem::RESIP, "silently discard " << readableTypeName(callback));
}

}  // namespace resip
