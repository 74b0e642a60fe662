#pragma once

#include <optional>
#include <vector>

#include "sip/message/SipMessage.h"

namespace resip {

/// Where a request may still go that was sent elsewhere: the contacts of its 3xx responses, each
/// once, those that the server prefers first.
class Redirection {
public:
    /// Adds the contacts that are new. Servers cannot lead a request on without end.
    void take(const SipMessage& response);
    std::optional<NameAddr> next();

private:
    std::vector<NameAddr> mTargets;  ///< the best one last
    std::vector<Uri> mKnown;
};

}  // namespace resip
