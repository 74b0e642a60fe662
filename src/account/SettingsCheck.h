#pragma once

#include <orvane/SipAccountSettings.h>

namespace Orvane {
namespace SipAccount {

/// Throws a ParseException that names the first setting that no SIP message can carry, and says
/// what is wrong with it: "userAgent has a line break".
void requireWritable(const SipAccountSettings& settings);

}  // namespace SipAccount
}  // namespace Orvane
