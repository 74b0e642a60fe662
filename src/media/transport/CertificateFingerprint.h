#pragma once

#include "base/Data.h"
#include "security/OpenSsl.h"

namespace dtls {

/// SHA-256 of the certificate as a session description has it: "0A:1B:...", 95 characters.
resip::Data fingerprintOf(const X509& certificate);

}  // namespace dtls
