#pragma once

#include <orvane/Result.h>
#include <orvane/Vector.h>

#include "Parse.h"
#include "ReadMember.h"
#include "base/LogSubsystem.h"

namespace Orvane::Json {

/// Adds the settings of a provisioning document to `records`: a list of objects that each hold one
/// record.
///
///     {"sipAccount": [{"sipAccountSettings": {"username": "alice"}}]}
///
/// 0, or 0x80000001 when there is no such list. Elements that hold none are skipped.
template <class Record>
int readSettings(const orv::string& document, const char* list, const char* member,
                 orv::vector<Record>& records) {
    const auto warn = [](const std::string& text) {
        LOG_AT(Warning, LogSubsystem::PROVISIONING, "Invalid provisioning format, " << text);
    };
    rapidjson::Document root;
    if (!parse(document.view(), root)) {
        warn("parse error occured:" + std::to_string(root.GetParseError()) + "Aborting decode.");
        return kFailed;
    }
    const rapidjson::Value* const elements = findMember(root, list);
    if (!elements || !elements->IsArray()) {
        warn(std::string(list) + " node " + (elements ? "not an array" : "missing") +
             ". Aborting decode.");
        return kFailed;
    }
    for (const rapidjson::Value& element : elements->GetArray()) {
        const rapidjson::Value* const settings = findMember(element, member);
        if (!settings || !settings->IsObject()) {
            warn(std::string(member) + (settings ? " not an object." : " node missing."));
            continue;
        }
        records.push_back({});
        Read(*settings, records.back());
    }
    return 0;
}

}  // namespace Orvane::Json
