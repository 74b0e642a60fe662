#pragma once

#include <orvane/Export.h>
#include <orvane/String.h>

namespace Orvane {

class Phone;

namespace PushEndpoint {

struct ApnInfo {
    orv::string apnsTopic;
    orv::string apnsTopicPushKit;
    orv::string pushKitToken;
    bool useSandbox = false;
};

struct FcmInfo {};

struct WebsocketInfo {
    unsigned int jsonUserHandle = 0;
};

struct PushNotificationRegistrationInfo {
    orv::string pushEndpointId;
    int pushNetworkType = 0;  ///< a number that the server knows
    orv::string deviceToken;
    // For the network's own kind
    ApnInfo apnInfo;
    FcmInfo fcmInfo;
    WebsocketInfo websocketInfo;
};

struct PushNotificationEvent {
    orv::string jsonDocument;
};

struct PushRegistrationSuccessEvent {
    orv::string endpointId;
};

struct PushRegistrationFailureEvent {
    orv::string errorText;
};

class ORVANE_API PushNotificationEndpointHandler {
public:
    virtual int onPushNotification(unsigned int endpoint, const PushNotificationEvent&) = 0;
    virtual int onPushRegistrationSuccess(unsigned int endpoint,
                                          const PushRegistrationSuccessEvent&) = 0;
    virtual int onPushRegistrationFailure(unsigned int endpoint,
                                          const PushRegistrationFailureEvent&) = 0;
    virtual ~PushNotificationEndpointHandler() = default;
};

/// Where push notifications of an application arrive. This library has no endpoints of its own, and
/// `getInterface` answers null: see PushNotificationEndpointManagerJsonProxy.
class ORVANE_API PushNotificationEndpointManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kPushNotificationModuleDisabled = -1;

    static PushNotificationEndpointManager* getInterface(Phone* phone);
    /// "pushnotificationendpoint"
    static const orv::string& getServiceId();

    /// Replaces the handler, which is out of use when this returns. Null removes it.
    virtual int setHandler(unsigned int endpoint, PushNotificationEndpointHandler* handler) = 0;
    virtual unsigned int createPushNotificationEndpoint() = 0;
    virtual int registerForPushNotifications(unsigned int endpoint,
                                             const PushNotificationRegistrationInfo& info) = 0;
    virtual int unregisterForPushNotifications(unsigned int endpoint) = 0;

    // Not available: 0.
    virtual int queryPushRegistrationList() { return 0; }
    virtual int queryPushRegistrationInfo(unsigned int /*endpoint*/) { return 0; }

    virtual int process(int timeoutMs) = 0;
    virtual void interruptProcess() = 0;

protected:
    virtual ~PushNotificationEndpointManager() = default;
};

}  // namespace PushEndpoint
}  // namespace Orvane
