#include <orvane/PushNotificationEndpointManagerJsonProxy.h>

#include "PushEndpointJsonRecords.h"
#include "services/remote/JsonProxy.h"

namespace Orvane::PushEndpoint {
namespace {

/// PushNotificationEndpointManager on another phone.
class PushNotificationEndpointJsonProxyInterface final
    : public JsonApi::JsonProxy<PushNotificationEndpointManagerJsonProxy,
                                PushNotificationEndpointHandler> {
public:
    explicit PushNotificationEndpointJsonProxyInterface(PhoneInterface* phone)
        : JsonProxy(phone, "PushNotificationEndpointJsonApi",
                    {.handle = "device", .record = "event", .absent = 0}) {
        answer("onCreatePushNotificationEndpoint", "device", mCreated);
        EVENT(onPushNotification);
        EVENT(onPushRegistrationSuccess);
        EVENT(onPushRegistrationFailure);
    }

    unsigned int createPushNotificationEndpoint() override { return ASK(mCreated); }
    int registerForPushNotifications(
        unsigned int device, const PushNotificationRegistrationInfo& registrationInfo) override {
        return REQUEST(device, registrationInfo);
    }
    int unregisterForPushNotifications(unsigned int device) override { return REQUEST(device); }

private:
    JsonApi::Answers<unsigned int> mCreated{0};
};

}  // namespace

PushNotificationEndpointManagerJsonProxy* PushNotificationEndpointManagerJsonProxy::getInterface(
    Phone* phone) {
    return PhoneInterface::getOrCreateModule<PushNotificationEndpointJsonProxyInterface>(
        phone, "PushNotificationEndpointManagerJsonProxy");
}

}  // namespace Orvane::PushEndpoint
