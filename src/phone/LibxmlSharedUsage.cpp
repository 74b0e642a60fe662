#include "LibxmlSharedUsage.h"

#include <libxml/parser.h>

#include <cfenv>
#include <mutex>

namespace Orvane {

void LibxmlSharedUsage::addRef() {
    static std::once_flag initialised;
    std::call_once(initialised, [] {
        // It divides by zero, and the application may have asked for a signal when somebody does.
        std::fenv_t arithmetic;
        std::feholdexcept(&arithmetic);
        xmlInitParser();
        std::fesetenv(&arithmetic);
    });
}

}  // namespace Orvane
