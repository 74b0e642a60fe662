#pragma once

#include <orvane/String.h>

namespace resip {
class Uri;
}

namespace Orvane {

/// Between the texts of the API and the types of the SIP stack.
class SipHelpers {
public:
    /// False, with `uri` unchanged, for text that is no URI.
    static bool parseUri(const orv::string& text, resip::Uri& uri);
};

}  // namespace Orvane
