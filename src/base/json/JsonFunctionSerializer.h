#pragma once

#include "CommandWriter.h"
#include "JsonData.h"

namespace Orvane::Json {

/// Writes one request to a JSON API server into `message`, which outlives it:
///
///     {"moduleId":...,"suppressLog":true,"functionObject":{"functionName":...,<arguments>}}
///
/// Add each argument with WriteMember, then call finalize(). `suppressLog` is left out when false;
/// `noEnvelope` leaves only {"functionName":...,<arguments>}.
class JsonFunctionSerializer : public CommandWriter {
public:
    JsonFunctionSerializer(const JsonDataPtr& message, bool suppressLog, const char* moduleId,
                           const char* functionName, bool noEnvelope);
    void finalize();

private:
    const bool mNoEnvelope;
};

}  // namespace Orvane::Json
