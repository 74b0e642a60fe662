#include "UserRequest.h"

#include "CloudRequests.h"
#include "SealedText.h"

namespace Orvane::CloudConnector {

UserRequest::Result UserRequest::send(CloudRequests& requests) const {
    const auto body = sealed(R"({ "username": )" + quoted(user.username.view()) +
                                 R"(, "password": )" + quoted(user.password.view()) + " }",
                             std::string(user.serverPublicKey));
    if (!body) {
        const char* const error = "failed to encrypt add user request body";
        LOG_AT(Err, LogSubsystem::PUSH_SERVER, "CloudConnectorImpl::addUser(): " << error);
        return {-1, error};
    }
    const CloudRequests::Answer answer =
        requests.post({.url = std::string(user.serverUrl),
                       .body = *body,
                       .timeoutSeconds = timeoutSeconds,
                       .ignoreCertVerification = ignoreCertVerification});
    if (answer.curlCode != 0) return {-1, "exception: " + answer.error};
    if (answer.status == 201) return {0, ""};
    return {-1, "response: " + std::to_string(answer.status) + ": " + answer.body};
}

}  // namespace Orvane::CloudConnector
