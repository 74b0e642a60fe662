#pragma once

#include <orvane/CloudConnectorManager.h>

#include <string>
#include <vector>

namespace Orvane::CloudConnector {

class CloudRequests;

/// Asks the orchestration server who offers each service.
struct OrchestrationRequest {
    struct Result {
        int code = -1;             ///< 0: every service has a server
        bool hasTimedOut = false;  ///< the server keeps silent: ask again
        std::vector<ServiceDescUrl> servers;
        std::string error;
    };
    /// On the thread of `requests`.
    Result send(CloudRequests& requests) const;

    std::string url;
    std::string token;
    std::vector<ServiceDesc> services;
    bool ignoreCertVerification = false;
    int timeoutSeconds = 0;

private:
    std::string text() const;
    std::string read(const std::string& answer, std::vector<ServiceDescUrl>& servers) const;
};

}  // namespace Orvane::CloudConnector
