#include "BuildInfo.h"

// The build system sets the names with ORVANE_ for this file.

namespace Orvane::BuildInfo {

const char* const kVersion = ORVANE_VERSION;

const char* document() {
    return R"({
  "brand": {
    "build_stamp": "131592",
    "full_name": "Orvane/SDK/linux-)" ORVANE_PROCESSOR R"("
  },
  "code": {
    "commit": ")" ORVANE_COMMIT R"(",
    "status": ")" ORVANE_TREE R"("
  }
})";
}

}  // namespace Orvane::BuildInfo
