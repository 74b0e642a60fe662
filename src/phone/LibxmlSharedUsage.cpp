#include "LibxmlSharedUsage.h"

#include <libxml/parser.h>

#include <mutex>

namespace Orvane {

void LibxmlSharedUsage::addRef() {
    static std::once_flag initialised;
    std::call_once(initialised, xmlInitParser);
}

}  // namespace Orvane
