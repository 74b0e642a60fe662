#include "DscpSocketFunction.h"

#include <cerrno>

#include "base/LogSubsystem.h"
#include "base/Socket.h"

namespace Orvane::Utils {

std::function<bool(int fd, resip::TransportType type)> getDscpSocketFunction(int dscp) {
    constexpr int kHighest = 56;
    if (dscp < 0 || dscp > kHighest) return nullptr;
    return [dscp](int fd, resip::TransportType) {
        if (!resip::setDscp(fd, dscp)) {
            LOG_AT(Debug, LogSubsystem::PHONE,
                   "Unable to set DSCP packet marking, where socket error is " << errno);
        }
        return true;
    };
}

}  // namespace Orvane::Utils
