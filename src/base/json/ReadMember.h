#pragma once

#include <orvane/String.h>
#include <rapidjson/document.h>

#include <algorithm>
#include <string>
#include <type_traits>
#include <utility>

#include "base/Record.h"

namespace Orvane::Json {

/// The first member of that name, or null. What is no object has no members.
const rapidjson::Value* findMember(const rapidjson::Value& object, const char* key);
/// The same for somebody who asks for one member after the other. `next` begins at 0, and counts
/// those that stood in the order of the questions: the next question is mostly about the next one.
const rapidjson::Value* findMember(const rapidjson::Value& object, const char* key,
                                   std::size_t& next);

/// Reads a member of an object from outside into `field`, which keeps what it had if there is no
/// such member or if Read does not take it.
template <class T>
void ReadMember(const rapidjson::Value& object, const char* key, T& field);

/// The same, but without the member `field` becomes `absent`.
template <class T>
void ReadMember(const rapidjson::Value& object, const char* key, T& field,
                const std::type_identity_t<T>& absent);

/// Takes a value of the field's own kind and range alone: no text for a number, no 5.0 or 5e0 for
/// an integer. Of a list, an element that does not fit is there with its default. The keys of a
/// record are the names of its fields (base/Record.h); one that reads otherwise specialises this.
template <class T>
void Read(const rapidjson::Value& value, T& field);

/// An event that tells an error and nothing else.
template <class T>
concept ErrorRecord = std::is_same_v<decltype(T::errorText), orv::string> &&
                      sizeof(T) == sizeof(orv::string);

template <class Integer>
bool readInteger(const rapidjson::Value& value, Integer& field) {
    if (value.IsInt64() && std::in_range<Integer>(value.GetInt64())) {
        field = static_cast<Integer>(value.GetInt64());
    } else if (value.IsUint64() && std::in_range<Integer>(value.GetUint64())) {
        field = static_cast<Integer>(value.GetUint64());
    } else {
        return false;
    }
    return true;
}

template <class Enum>
void readEnum(const rapidjson::Value& value, Enum& field) {
    // Peers write the number as signed, whatever the type below the enumeration.
    std::make_signed_t<std::underlying_type_t<Enum>> number;
    std::make_unsigned_t<std::underlying_type_t<Enum>> unsignedNumber;
    if (readInteger(value, number)) {
        field = static_cast<Enum>(number);
    } else if (readInteger(value, unsignedNumber)) {
        field = static_cast<Enum>(unsignedNumber);
    }
}

template <class List>
void readList(const rapidjson::Value& value, List& field) {
    if (!value.IsArray()) return;
    field.clear();
    field.reserve(value.Size());
    for (const rapidjson::Value& item : value.GetArray()) {
        typename List::value_type element{};
        Read(item, element);
        field.push_back(std::move(element));
    }
}

/// A text with its end, cut to what the field holds.
template <std::size_t size>
void readText(const rapidjson::Value& value, char (&field)[size]) {
    if (!value.IsString()) return;
    const std::size_t length = std::min<std::size_t>(value.GetStringLength(), size - 1);
    std::fill(std::copy_n(value.GetString(), length, field), std::end(field), '\0');
}

template <class T>
void Read(const rapidjson::Value& value, T& field) {
    if constexpr (std::is_same_v<T, bool>) {
        if (value.IsBool()) field = value.GetBool();
    } else if constexpr (std::is_integral_v<T>) {
        readInteger(value, field);
    } else if constexpr (std::is_enum_v<T>) {
        readEnum(value, field);
    } else if constexpr (std::is_floating_point_v<T>) {
        if (value.IsNumber()) field = static_cast<T>(value.GetDouble());
    } else if constexpr (std::is_array_v<T>) {
        readText(value, field);
    } else if constexpr (std::is_same_v<T, orv::string> || std::is_same_v<T, std::string>) {
        if (value.IsString()) field = T(value.GetString(), value.GetStringLength());
    } else if constexpr (ErrorRecord<T>) {
        ReadMember(value, "errorText", field.errorText);
    } else if constexpr (DescribedRecord<T>) {
        std::size_t next = 0;
        forEachField(field, [&](const char* name, auto& member, unsigned) {
            const rapidjson::Value* const its = *name ? findMember(value, name, next) : &value;
            if (its) Read(*its, member);
        });
    } else if constexpr (requires { typename T::value_type; }) {
        readList(value, field);
    } else {
        static_assert(!sizeof(T), "include the header that describes this record");
    }
}

template <class T>
void ReadMember(const rapidjson::Value& object, const char* key, T& field) {
    if (const rapidjson::Value* member = findMember(object, key)) Read(*member, field);
}

template <class T>
void ReadMember(const rapidjson::Value& object, const char* key, T& field,
                const std::type_identity_t<T>& absent) {
    if (const rapidjson::Value* member = findMember(object, key)) {
        Read(*member, field);
    } else {
        field = absent;
    }
}

}  // namespace Orvane::Json
