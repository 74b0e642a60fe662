#pragma once

#include <orvane/XmppAccountManagerJsonProxy.h>

#include "xmpp/account/XmppRecords.h"

// What XMPP accounts say to and hear from another phone, besides their settings.
namespace Orvane {
namespace XmppRoster {

RECORD(ResourceItem) {
    FIELDS(resource, priority, presenceType, presenceStatusText, userActivityGeneralType,
           userActivitySpecificType, userActivityText, isCiscoRichPresence, isCiscoCustomStatus);
}
RECORD(XmppCannedPresence) {
    FIELDS(resource, status, note, priority);
}

}  // namespace XmppRoster

namespace XmppAccount {

RECORD(XmppStorageData) {
    FIELDS(name, value);
}
RECORD(XmppAccountState) {
    FIELDS(account, accountStatus, settings);
}

RECORD(ErrorEvent) {
    FIELDS(errorText, errorCode);
}
RECORD(EntityTimeEvent) {
    FIELDS(errorCode, from, timestamp, millisecond);
}
RECORD(EntityFeatureEvent) {
    FIELDS(entity, features);
}
RECORD(StreamManagementStateEvent) {
    FIELDS(id, sequence);
}
RECORD(PrivateStorageDataEvent) {
    FIELDS(data);
}
RECORD(JsonProxyAccountStateEvent) {
    FIELDS(accountState);
}

}  // namespace XmppAccount
}  // namespace Orvane
