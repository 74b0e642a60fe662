#pragma once

#include <string>
#include <vector>

namespace Orvane::CloudConnector {

class CloudRequests;

/// Asks the authentication server for a user's token.
struct AuthRequest {
    struct Result {
        enum Code : int {
            Success = 0,
            Refused = -1,      ///< the server has answered, but not with a token
            Unreachable = -2,  ///< twice
        };
        int code = Unreachable;
        std::string token;
        std::string error;
    };
    /// On the thread of `requests`.
    Result send(CloudRequests& requests) const;

    std::string url;
    std::string username;
    std::string password;
    std::vector<std::string> resources;  ///< that the token shall be good for
    /// PEM text, or a file with it. With one the request is sealed for its owner.
    std::string serverPublicKey;
    bool ignoreCertVerification = false;
    int timeoutSeconds = 0;

private:
    std::string text(const std::string& shownPassword) const;
};

}  // namespace Orvane::CloudConnector
