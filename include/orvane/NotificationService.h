#pragma once

#include <orvane/NotificationHandler.h>
#include <orvane/Result.h>
#include <orvane/WebSocketSettings.h>

namespace Orvane {

class Phone;

namespace Notification {

struct AuthInfo {
    orv::string groupName;
    orv::string userName;  ///< "": the service asks for no login
    orv::string password;
};

/// Of the application.
struct BuildInfo {
    orv::string locale;
    orv::string applicationID;
};

enum PushType : int {
    PushType_None = 0,
    PushType_ApplePushKit = 1,
    PushType_GoogleCloudMessaging = 2,
};

struct PushInfo {
    PushType pushType = PushType_None;
    orv::string pushToken;  ///< of the device; not sent with PushType_None
};

struct ChannelSettings {
    AuthInfo authInfo;
    BuildInfo buildInfo;
    PushInfo pushInfo;
    orv::string deviceUUID;
    WebSocket::WebSocketSettings wsSettings;  ///< where the service is
};

/// Push notifications for this device, each kind of them over a channel of its own.
///
///     const auto channel = notifications->createChannel();
///     notifications->configureChannelSettings(channel, settings);
///     notifications->setHandler(channel, &handler);
///     notifications->connect(channel);  // then `process`, again and again
///
/// A channel that is connected keeps its line to the service alive and comes back by itself.
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order. One for a
/// channel that does not exist does nothing.
class ORVANE_API NotificationService {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// Null for a null phone and for one that ends.
    static NotificationService* getInterface(Phone* phone);

    /// A new channel, disconnected and without settings.
    virtual ChannelHandle createChannel() = 0;
    /// In force from the next connection on. Without a URL the line stays as it was configured
    /// before.
    virtual int configureChannelSettings(ChannelHandle channel,
                                         const ChannelSettings& settings) = 0;
    /// Does nothing: settings need no further call.
    virtual int applySettings(ChannelHandle channel) = 0;
    /// A channel that is not Disconnected, or has no settings, tells `onError` so.
    virtual int connect(ChannelHandle channel) = 0;
    /// Tells the service that this device wants no more notifications.
    virtual int disconnect(ChannelHandle channel) = 0;
    /// In any state. The service is told nothing.
    virtual int destroy(ChannelHandle channel) = 0;

    /// A channel has one handler; as long as it is there, another is refused with `onError`. Null
    /// removes it, on the thread that calls `process`: the events so far are delivered, and the
    /// handler is out of use when this returns; kFailed without such a channel.
    virtual int setHandler(ChannelHandle channel, NotificationHandler* handler) = 0;

    /// Runs the handlers, which Phone::process does not; the timeouts are the same. -1 once the
    /// phone ends.
    virtual int process(int timeout) = 0;
    /// Has `function(context)` called by `process`.
    virtual void postToProcessThread(void (*function)(void*), void* context) = 0;

protected:
    virtual ~NotificationService() = default;
};

}  // namespace Notification
}  // namespace Orvane
