#pragma once

#include <orvane/PushNotificationEndpointManager.h>

#include "base/Record.h"

namespace Orvane::PushEndpoint {

RECORD(ApnInfo) {
    FIELDS(apnsTopic, apnsTopicPushKit, pushKitToken, useSandbox);
}

RECORD(FcmInfo) {
    (void)visit;
}

RECORD(WebsocketInfo) {
    FIELDS(jsonUserHandle);
}

RECORD(PushNotificationRegistrationInfo) {
    FIELDS(pushEndpointId, pushNetworkType, deviceToken, apnInfo, fcmInfo, websocketInfo);
}

RECORD(PushNotificationEvent) {
    FIELDS(jsonDocument);
}

RECORD(PushRegistrationSuccessEvent) {
    FIELDS(endpointId);
}

RECORD(PushRegistrationFailureEvent) {
    FIELDS(errorText);
}

}  // namespace Orvane::PushEndpoint
