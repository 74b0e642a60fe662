/*
 * Reads the command and status of JSON messages and renders messages for the log with their
 * secrets masked. Both forms of maskedForLog() end in writeMasked(), which walks the tree and asks
 * isSecret() about the name of each member; text is parsed first.
 */
#include "WebSocketCommand.h"

#include "base/Data.h"
#include "base/json/Parse.h"
#include "base/json/ReadMember.h"

namespace Orvane::WebSocket {
namespace {

// Compares the end of the name without regard to case: "authToken" has 9 characters, so the last
// 5, "Token", match "token". Entries in the list therefore cover every name that ends in them.
bool isSecret(std::string_view name) {
    for (const std::string_view end :
         {"password", "pin", "token", "privatekeypem", "apikey", "tunnelurl", "tunnelsessionid",
          // with the keys of media
          "sdpstring", "sdpoffer", "sdpanswer", "sipmessage"}) {
        if (name.size() >= end.size() &&
            resip::equalsNoCase(name.substr(name.size() - end.size()), end)) {
            return true;
        }
    }
    return false;
}

std::string_view viewOf(const rapidjson::Value& text) {
    return {text.GetString(), text.GetStringLength()};
}

void writeMasked(Json::CommandWriter& writer, const rapidjson::Value& value) {
    if (value.IsObject()) {
        writer.StartObject();
        for (const auto& member : value.GetObject()) {
            writer.Key(member.name.GetString(), member.name.GetStringLength());
            if (isSecret(viewOf(member.name))) {
                // Replaces the value whole, even an object or array, without descending into it.
                writer.String("<omitted>");
            } else {
                writeMasked(writer, member.value);
            }
        }
        writer.EndObject();
    } else if (value.IsArray()) {
        writer.StartArray();
        for (const auto& element : value.GetArray()) writeMasked(writer, element);
        writer.EndArray();
    } else {
        value.Accept(writer);
    }
}

}  // namespace

bool StatusResponse::parse(const rapidjson::Value& message) {
    const rapidjson::Value* const id = Json::findMember(message, "requestID");
    // Returns before any field is written, so a refused message leaves the object as it was.
    if (std::string_view(commandOf(message)) != "STATUS_RESPONSE" || !id) return false;
    Json::Read(*id, requestID);
    Json::ReadMember(message, "command", command);
    Json::ReadMember(message, "errorCode", errorCode);
    for (const auto& member : message.GetObject()) {
        const std::string name(viewOf(member.name));
        // Booleans, fractions, nulls and nested values go into neither map.
        if (member.value.IsString()) {
            stringMembers[name] = viewOf(member.value);
        } else if (member.value.IsInt64()) {
            intMembers[name] = static_cast<std::int32_t>(member.value.GetInt64());
        }
    }
    return true;
}

// The result points into the message and is good only as long as that lives.
const char* commandOf(const rapidjson::Value& message) {
    const rapidjson::Value* const command = Json::findMember(message, "cmd");
    return command && command->IsString() ? command->GetString() : "";
}

std::string maskedForLog(const rapidjson::Value& message) {
    std::string text;
    Json::CommandWriter writer(text);
    writeMasked(writer, message);
    return text;
}

std::string maskedForLog(const std::string& text) {
    rapidjson::Document document;
    // Text that does not parse cannot be masked by member, so 12 bytes of it become "(12 bytes)".
    return Json::parse(text, document) ? maskedForLog(document)
                                       : "(" + std::to_string(text.size()) + " bytes)";
}

}  // namespace Orvane::WebSocket
