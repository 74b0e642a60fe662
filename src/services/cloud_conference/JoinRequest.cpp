#include "JoinRequest.h"

#include <curl/curl.h>

#include "base/json/Parse.h"
#include "base/json/ReadMember.h"
#include "services/cloud/CloudRequests.h"

namespace Orvane::ConferenceConnector {
namespace {

constexpr int kTries = 10;
constexpr int kBusy = 408;

std::string readAddress(const std::string& body) {
    const auto refuse = [](const char* why) {
        LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::doGetConferenceWsUrlFlow(): response " << why);
        return "";
    };
    rapidjson::Document document;
    if (!Json::parse(body, document)) return refuse("parse error");
    const rapidjson::Value* const address = Json::findMember(document, "websocketUrl");
    if (!address) return refuse("missing websocketUrl");
    if (!address->IsString()) return refuse("websocketUrl type mismatch");
    return {address->GetString(), address->GetStringLength()};
}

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
    if (answer.curlCode != 0) {
        LOG_AT(
            Debug, LogSubsystem::CONF_CONNECTOR,
            "ConferenceConnectorImpl::doGetConferenceWsUrlFlow(): runtime error: " << answer.error);
    } else if (answer.status != 200) {
        LOG_AT(Debug, LogSubsystem::CONF_CONNECTOR,
               "ConferenceConnectorImpl::doGetConferenceWsUrlFlow(): failure response: "
                   << answer.status);
    } else {
        result.webSocketUrl = readAddress(answer.body);
    }
    return result;
}

}  // namespace Orvane::ConferenceConnector
