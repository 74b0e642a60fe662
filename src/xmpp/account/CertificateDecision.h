#pragma once

#include <orvane/XmppAccountSettings.h>

namespace resip {
struct TlsConnectionInfo;
}

namespace Orvane::XmppAccount {

struct XmppTLSConnectionInfo;

/// Whether an account's settings accept the server behind this certificate. `shown` becomes what
/// the application is told of it.
bool acceptsCertificate(const XmppAccountSettings& settings, const resip::TlsConnectionInfo& info,
                        XmppTLSConnectionInfo& shown);

}  // namespace Orvane::XmppAccount
