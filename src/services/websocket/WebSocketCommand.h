#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "base/json/WriteMember.h"

namespace Orvane::WebSocket {

/// A message from a server, parsed once; null in it for what was no JSON. Shared, since its reader
/// may live on another thread.
using WebSocketMessage = std::shared_ptr<const rapidjson::Document>;

/// A request that goes out as one frame: {"cmd":"…","requestID":…, …}.
class WebSocketCommand {
public:
    virtual ~WebSocketCommand() = default;
    virtual const char* getCommandName() const = 0;
    /// Of the last serialisation.
    virtual std::int64_t getRequestId() const = 0;
    /// Appends the text to `out`. False when there is none.
    virtual bool serialize(const std::int64_t& requestId, std::string& out) = 0;
    virtual std::uint32_t getSizeHint(const std::int64_t& /*requestId*/) { return 1024; }
    virtual bool isBinary() const { return false; }
};

/// A command whose members are the fields of a described record (base/Record.h). A static
/// `kApiVersion` of the record goes ahead of them all.
template <typename Fields>
class RecordCommand final : public WebSocketCommand {
public:
    RecordCommand(const char* name, Fields fields) : mName(name), mFields(std::move(fields)) {}

    const char* getCommandName() const override { return mName; }
    std::int64_t getRequestId() const override { return mRequestId; }
    bool serialize(const std::int64_t& requestId, std::string& out) override {
        mRequestId = requestId;
        Json::CommandWriter writer(out);
        writer.StartObject();
        if constexpr (requires { Fields::kApiVersion; }) {
            Json::WriteMember(writer, "apiVersion", Fields::kApiVersion);
        }
        Json::WriteMember(writer, "cmd", mName);
        Json::WriteMember(writer, "requestID", requestId);
        Json::WriteFields(writer, mFields);
        writer.EndObject();
        return true;
    }

private:
    const char* const mName;
    const Fields mFields;
    std::int64_t mRequestId = 0;
};

/// The answer that all services give to a command that has no answer of its own.
struct StatusResponse {
    std::int64_t requestID = -1;
    std::string command;    ///< that it answers
    std::string errorCode;  ///< "OK", else the service's text
    // All members that are numbers or texts.
    std::map<std::string, std::int32_t> intMembers;
    std::map<std::string, std::string> stringMembers;

    /// False for what is no "STATUS_RESPONSE" with a request's id.
    bool parse(const rapidjson::Value& message);
    bool isGood() const { return errorCode == "OK"; }
};

/// "cmd" of a message; "" without.
const char* commandOf(const rapidjson::Value& message);

/// The message as a log may show it: "<omitted>" in place of passwords, pins, tokens and keys, by
/// how the names of their members end. What is no JSON is told by its length.
std::string maskedForLog(const rapidjson::Value& message);
std::string maskedForLog(const std::string& text);

}  // namespace Orvane::WebSocket
