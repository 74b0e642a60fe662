/*
 * Lists which fields the settings and the two commands have as records, in what order and with
 * which marks. A command's struct holds the values and the RECORD after it names them, so a new
 * field has to go into both.
 */
#pragma once

#include <orvane/NotificationService.h>

#include <optional>

#include "services/websocket/WebSocketRecords.h"

/// Settings, and what goes to the notification service, in this order.
namespace Orvane::Notification {

RECORD(AuthInfo) {
    FIELDS(groupName, userName);
    FIELD(password, kSecret);
}
RECORD(BuildInfo) {
    FIELDS(locale, applicationID);
}
RECORD(PushInfo) {
    FIELD(pushType);
    FIELD(pushToken, kSecret);
}
RECORD(ChannelSettings) {
    FIELDS(authInfo, buildInfo, pushInfo, wsSettings, deviceUUID);
}

struct SubscribeCommand {
    orv::string group;
    orv::string userName;
    orv::string password;
    orv::string locale;
    orv::string applicationID;
    orv::string deviceUUID;
    // Not owned: the text has to outlive the command, as a literal does.
    const char* pushType = "None";
    // Unset differs from a token that is empty.
    std::optional<orv::string> pushToken;
};
RECORD(SubscribeCommand) {
    FIELDS(group, userName, password);
    FIELD(locale, kOptional);
    FIELD(applicationID, kOptional);
    FIELDS(deviceUUID, pushType, pushToken);
}

struct UnsubscribeCommand {
    orv::string group;
    orv::string userName;
    orv::string password;
    orv::string deviceUUID;
};
RECORD(UnsubscribeCommand) {
    FIELDS(group, userName, password, deviceUUID);
}

}  // namespace Orvane::Notification
