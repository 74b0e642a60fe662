#pragma once

#include <orvane/CloudConnectorManager.h>

#include <string>

namespace Orvane::CloudConnector {

class CloudRequests;

/// Asks a server to make an account. The request is sealed, or not sent.
struct UserRequest {
    struct Result {
        int code = -1;  ///< 0: there is an account
        std::string error;
    };
    /// On the thread of `requests`.
    Result send(CloudRequests& requests) const;

    AddUserRequest user;
    bool ignoreCertVerification = false;
    int timeoutSeconds = 0;
};

}  // namespace Orvane::CloudConnector
