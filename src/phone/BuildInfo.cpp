#include "BuildInfo.h"

// The build system sets ORVANE_VERSION, ORVANE_COMMIT and ORVANE_TREE for this file.

namespace Orvane::BuildInfo {

const char* const kVersion = ORVANE_VERSION;

const char* document() {
    return R"({
  "brand": {
    "build_stamp": "131592",
    "full_name": "Orvane/SDK/linux-x86_64"
  },
  "code": {
    "commit": ")" ORVANE_COMMIT R"(",
    "status": ")" ORVANE_TREE R"("
  }
})";
}

}  // namespace Orvane::BuildInfo
