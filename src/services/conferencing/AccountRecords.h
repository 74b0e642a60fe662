#pragma once

#include <orvane/DovrinAccountManager.h>

#include "services/websocket/WebSocketRecords.h"

namespace Orvane::DOVRIN::Account {

RECORD(DovrinAccountSettings) {
    FIELDS(wsSettings, group, userName);
    FIELD(password, kSecret);
    FIELDS(displayName, xmppUserName, autoSubscribeAfterNetworkChange);
}

}  // namespace Orvane::DOVRIN::Account
