#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

#include <cstdint>

namespace Orvane::Notification {

using ChannelHandle = unsigned int;

enum ChannelState : int {
    ChannelStateDisconnected = 0,
    ChannelStateConnecting = 1,
    ChannelStateConnected = 2,
    ChannelStateFailed = 3,  ///< tries again after a while
};

struct ChannelStateChangedEvent {
    ChannelState previousState = ChannelStateDisconnected;
    ChannelState currentState = ChannelStateDisconnected;
};

// Types of notifications that the service is known to send. All others arrive as well.
inline constexpr const char* kEventTypeUnknown = "UNK";
inline constexpr const char* kEventTypeCsm = "CSM";
inline constexpr const char* kEventTypeProv = "PROV";

/// As the service sent it.
struct NotificationEvent {
    orv::string eventType = kEventTypeUnknown;
    orv::string eventData;
    std::int64_t eventDate = 0;
};

struct ErrorEvent {
    int errorCode = 0;  ///< always 0
    /// The service's own text for a login that it refuses; or why there is no line to it, each
    /// reason once.
    orv::string errorText;
};

/// Hears of one channel. What its operations return is ignored.
class ORVANE_API NotificationHandler {
public:
    virtual int onChannelStateChanged(const ChannelHandle& /*channel*/,
                                      const ChannelStateChangedEvent&) {
        return 0;
    }
    virtual int onNotification(const ChannelHandle& /*channel*/, const NotificationEvent&) {
        return 0;
    }
    virtual int onError(const ChannelHandle& /*channel*/, const ErrorEvent&) { return 0; }
    virtual ~NotificationHandler() = default;
};

}  // namespace Orvane::Notification
