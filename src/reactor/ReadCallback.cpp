#include "ReadCallback.h"

#include "base/Log.h"
#include "base/TypeName.h"

namespace resip {

void logDiscarded(const std::type_info& callback) {
    LOG_AT(Crit, Subsystem::RESIP, "silently discard " << readableTypeName(callback));
}

}  // namespace resip
