#pragma once

#include <string>

namespace Orvane::CloudConnector {
class CloudRequests;
}

namespace Orvane::ConferenceConnector {

/// Asks the conference service for the address of its WebSocket. It knows only those who have been
/// there before.
struct JoinRequest {
    struct Result {
        std::string webSocketUrl;  ///< "": the service does not tell
        bool hasTimedOut = false;
    };
    /// On the thread of `requests`.
    Result send(CloudConnector::CloudRequests& requests) const;

    std::string url;
    std::string token;
    bool ignoreCertVerification = false;
    int timeoutSeconds = 0;
};

}  // namespace Orvane::ConferenceConnector
