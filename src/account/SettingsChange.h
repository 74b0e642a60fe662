#pragma once

#include <orvane/SipAccountSettings.h>

#include <iosfwd>

namespace Orvane {
namespace SipAccount {

/// Whether an account that is enabled must start anew to go from one to the other.
bool needsRestart(const SipAccountSettings& from, const SipAccountSettings& to);

}  // namespace SipAccount
}  // namespace Orvane
