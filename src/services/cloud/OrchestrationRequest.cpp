#include "OrchestrationRequest.h"

#include <curl/curl.h>

#include <algorithm>

#include "CloudRecords.h"
#include "CloudRequests.h"
#include "base/json/JsonFunctionSerializer.h"
#include "base/json/Parse.h"

namespace Orvane::CloudConnector {
namespace {

constexpr const char* kModule = "OrchestrationServer";
constexpr const char* kAnswer = "onRequestServiceResult";

std::string inQuotes(const char* name) {
    return "\"" + std::string(name) + "\"";
}

/// The member, or null with the reason in `error`.
const rapidjson::Value* find(const rapidjson::Value& object, const char* key, bool isText,
                             std::string& error) {
    const rapidjson::Value* const member = Json::findMember(object, key);
    if (!member) {
        error = "incomplete response, missing " + inQuotes(key);
    } else if (isText ? !member->IsString() : !member->IsObject()) {
        error = "invalid response, " + inQuotes(key) + " does not match required data type";
    } else {
        return member;
    }
    return nullptr;
}

bool beginsWith(const rapidjson::Value& text, std::string_view start) {
    return std::string_view(text.GetString(), text.GetStringLength()).starts_with(start);
}

}  // namespace

std::string OrchestrationRequest::text() const {
    const Json::JsonDataPtr message;
    Json::JsonFunctionSerializer writer(message, false, kModule, "requestService", false);
    Json::WriteMember(writer, "serviceRequests", services);
    writer.finalize();
    return message->text();
}

/// What is wrong with the answer, or "".
std::string OrchestrationRequest::read(const std::string& answer,
                                       std::vector<ServiceDescUrl>& servers) const {
    rapidjson::Document document;
    if (!Json::parse(answer, document)) return "response parse error";
    std::string error;
    const rapidjson::Value* const module = find(document, "moduleId", true, error);
    if (!module) return error;
    if (!beginsWith(*module, kModule)) return "incomplete response, missing " + inQuotes(kModule);
    const rapidjson::Value* const function = find(document, "functionObject", false, error);
    if (!function) return error;
    const rapidjson::Value* const name = find(*function, "functionName", true, error);
    if (!name) return error;
    if (!beginsWith(*name, kAnswer)) return "invalid response, expected " + inQuotes(kAnswer);
    const rapidjson::Value* const mappings = Json::findMember(*function, "serviceMappings");
    if (!mappings) return "incomplete response, missing " + inQuotes("serviceMappings");
    if (!mappings->IsArray()) {
        return "invalid response, " + inQuotes("serviceMappings") +
               " does not match required data type";
    }
    for (const rapidjson::Value& mapping : mappings->GetArray()) {
        if (mapping.IsObject()) Json::Read(mapping, servers.emplace_back());
    }
    for (const ServiceDesc& service : services) {
        const bool isOffered =
            std::any_of(servers.begin(), servers.end(), [&](const ServiceDescUrl& server) {
                return server.region.view() == service.region.view() &&
                       server.service.view() == service.service.view();
            });
        if (!isOffered) {
            return "no servers available for " + inQuotes(service.service) + " service in " +
                   inQuotes(service.region) + " region";
        }
    }
    return "";
}

OrchestrationRequest::Result OrchestrationRequest::send(CloudRequests& requests) const {
    const CloudRequests::Answer answer =
        requests.post({.url = url,
                       .body = text(),
                       .token = token,
                       .timeoutSeconds = timeoutSeconds,
                       .ignoreCertVerification = ignoreCertVerification});
    Result result;
    result.hasTimedOut = answer.curlCode == CURLE_OPERATION_TIMEDOUT;
    if (answer.curlCode != 0) {
        result.error = "exception: " + answer.error;
    } else if (answer.status != 200) {
        result.error = "response: " + std::to_string(answer.status) + ": " + answer.body;
    } else {
        result.error = read(answer.body, result.servers);
        result.code = result.error.empty() ? 0 : -1;
    }
    if (result.code != 0) result.servers.clear();
    return result;
}

}  // namespace Orvane::CloudConnector
