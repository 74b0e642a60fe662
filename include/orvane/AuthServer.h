/*
 * The macro's first argument repeats the namespace's name, hence AuthServer::AuthServer inside
 * Orvane.
 */
#pragma once

#include <orvane/AbsentManager.h>

namespace Orvane::AuthServer {

ORVANE_ABSENT_MANAGER(AuthServer, Phone);

}  // namespace Orvane::AuthServer
