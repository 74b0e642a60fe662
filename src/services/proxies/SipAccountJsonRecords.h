#pragma once

#include <orvane/SipAccountManagerJsonProxy.h>

#include "account/AccountRecords.h"

namespace Orvane::SipAccount {

RECORD(JsonProxyAccountState) {
    FIELDS(account, accountStatus, settings);
}

RECORD(JsonProxyAccountStateEvent) {
    FIELDS(accountStateArray);
}

}  // namespace Orvane::SipAccount
