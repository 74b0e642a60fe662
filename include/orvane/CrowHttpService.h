#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Orvaneweb {

ORVANE_ABSENT_MANAGER(CrowHttpService, Phone);

}  // namespace Orvane::Orvaneweb
