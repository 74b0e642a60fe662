#pragma once

#include "base/Random.h"

namespace recon {

/// By which the checks of ICE know each other: RFC 8839 5.4.
struct IceCredentials {
    resip::Data ufrag = resip::Random::cryptoHex(3);
    resip::Data password = resip::Random::cryptoHex(16);
};

}  // namespace recon
