#include "JoinRequest.h"

#include <curl/curl.h>

#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "services/cloud/CloudRequests.h"

namespace Orvane::ConferenceConnector {
namespace {

constexpr int kTries = 10;
constexpr int kBusy = 408;

}  // namespace

JoinRequest::Result JoinRequest::send(CloudConnector::CloudRequests& requests) const {
    CloudConnector::CloudRequests::Answer answer;
    for (int i = 0; i < kTries; ++i) {
        if (i > 0 && !requests.pause(std::chrono::seconds(1))) break;
        answer = requests.post({.url = url,
                                .token = token,
                                .timeoutSeconds = timeoutSeconds,
                                .ignoreCertVerification = ignoreCertVerification});
        if (answer.status != kBusy) break;
    }
    Result result;
    result.hasTimedOut = answer.curlCode == CURLE_OPERATION_TIMEDOUT;
    rapidjson::Document document;
    if (answer.status == 200 && Json::parse(answer.body, document)) {
        Json::ReadMember(document, "websocketUrl", result.webSocketUrl);
    }
    if (result.webSocketUrl.empty()) {
        LOG_AT(Info, LogSubsystem::CONF_CONNECTOR,
               "the conference service tells no address: " << answer.status << ' ' << answer.error);
    }
    return result;
}

}  // namespace Orvane::ConferenceConnector
