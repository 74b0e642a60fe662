/*
 * Runs two names through ORVANE_ABSENT_MANAGER, the second building on the first.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::Auth {

ORVANE_ABSENT_MANAGER(AuthProvider, Phone);
// Takes AuthProvider, not Phone, as second argument, so it stays below that line.
ORVANE_ABSENT_MANAGER(AuthProviderMock, AuthProvider);

}  // namespace Orvane::Auth
