#pragma once

#include "Words.h"
#include "base/json/ReadMember.h"

namespace Orvane::DOVRIN::Conference {

// Field traits (base/Record.h) for what the service sends.
/// Without it, or with another kind of value, there is no such record.
inline constexpr unsigned kRequired = 1 << 8;
/// It may be missing.
inline constexpr unsigned kOfItsKind = 1 << 9;

/// Takes the place of `visit` for fields that are alike:
///
///     [visit = AllWith{visit, kRequired}] { FIELDS(name, domain); }();
template <typename Visit>
class AllWith {
public:
    AllWith(Visit& visit, unsigned traits) : mVisit(visit), mTraits(traits) {}
    template <typename Member>
    void operator()(const char* name, Member member) const {
        mVisit(name, member, mTraits);
    }

private:
    Visit& mVisit;
    const unsigned mTraits;
};

/// Reads a record as the service writes it: enumerations as words, a flag that `true` alone sets.
/// What is missing, or of another kind than its field, keeps what it had. False when something
/// required is missing; elements of lists for which this is so are left out.
template <typename T>
bool readMessage(const rapidjson::Value& value, T& field);

/// An object of texts.
inline bool readMessage(const rapidjson::Value& value, orv::vector<ScreenShareParameter>& list) {
    if (!value.IsObject()) return false;
    for (const auto& member : value.GetObject()) {
        if (!member.value.IsString()) continue;
        list.push_back({{member.name.GetString(), member.name.GetStringLength()},
                        {member.value.GetString(), member.value.GetStringLength()}});
    }
    return true;
}

template <DescribedRecord Record>
bool readRecord(const rapidjson::Value& value, Record& record) {
    bool isComplete = value.IsObject();
    forEachField(record, [&](const char* name, auto& field, unsigned traits) {
        const rapidjson::Value* const member = Json::findMember(value, name);
        if (!member) {
            if (traits & kRequired) isComplete = false;
            return;
        }
        // A word that is new is a word.
        const bool fits =
            readMessage(*member, field) ||
            (std::is_enum_v<std::remove_reference_t<decltype(field)>> && member->IsString());
        if (!fits && (traits & (kRequired | kOfItsKind))) isComplete = false;
    });
    return isComplete;
}

template <typename T>
bool readMessage(const rapidjson::Value& value, T& field) {
    if constexpr (std::is_same_v<T, bool>) {
        field = value.IsTrue();
        return true;
    } else if constexpr (std::is_enum_v<T>) {
        if (!value.IsString()) return false;
        const auto known = fromWord<T>({value.GetString(), value.GetStringLength()});
        field = known.value_or(Words<T>::other);
        return known.has_value();
    } else if constexpr (std::is_integral_v<T>) {
        return Json::readInteger(value, field);
    } else if constexpr (std::is_same_v<T, orv::string>) {
        Json::Read(value, field);
        return value.IsString();
    } else if constexpr (requires { field.has_value(); }) {
        return readMessage(value, field.emplace());
    } else if constexpr (DescribedRecord<T>) {
        return readRecord(value, field);
    } else {
        if (!value.IsArray()) return false;
        for (const rapidjson::Value& item : value.GetArray()) {
            typename T::value_type element{};
            if (readMessage(item, element)) field.push_back(std::move(element));
        }
        return true;
    }
}

}  // namespace Orvane::DOVRIN::Conference
