/*
 * Prints transport and address; the flow and the target domain are left out.
 */
#include "Tuple.h"

#include <ostream>

namespace resip {

std::ostream& operator<<(std::ostream& out, const Tuple& tuple) {
    // Without the cast this operator would call itself.
    return out << tuple.getType() << ' ' << static_cast<const GenericIPAddress&>(tuple);
}

}  // namespace resip
