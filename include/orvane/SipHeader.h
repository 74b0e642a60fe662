#pragma once

#include <orvane/String.h>

namespace Orvane {

/// A header that an application adds to a SIP message.
struct SipHeader {
    orv::string header;
    orv::string value;
};

}  // namespace Orvane
