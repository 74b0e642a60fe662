/*
 * Writes the frame of a request around the arguments that the caller adds in between. The
 * constructor leaves one or two objects open, and finalize() closes as many; until then the text
 * is not complete JSON.
 */
#include "JsonFunctionSerializer.h"

#include "WriteMember.h"

namespace Orvane::Json {

JsonFunctionSerializer::JsonFunctionSerializer(const JsonDataPtr& message, bool suppressLog,
                                               const char* moduleId, const char* functionName,
                                               bool noEnvelope)
    : CommandWriter(message->text()), mNoEnvelope(noEnvelope) {
    StartObject();
    if (!noEnvelope) WriteMember(*this, "moduleId", moduleId);
    // Stands in the outermost object, which without an envelope is the one that also takes the
    // arguments.
    if (suppressLog) WriteMember(*this, "suppressLog", true);
    if (!noEnvelope) {
        Key("functionObject");
        StartObject();
    }
    WriteMember(*this, "functionName", functionName);
}

void JsonFunctionSerializer::finalize() {
    // Has to mirror the constructor: the inner object exists only with an envelope.
    if (!mNoEnvelope) EndObject();
    EndObject();
}

}  // namespace Orvane::Json
