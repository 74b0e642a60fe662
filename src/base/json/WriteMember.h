#pragma once

#include <orvane/String.h>

#include <cmath>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "CommandWriter.h"
#include "base/Record.h"
#include "base/Utf8.h"

namespace Orvane::Json {

template <class T>
void WriteMember(CommandWriter& writer, const char* key, const T& value);

inline void writeText(CommandWriter& writer, std::string_view text) {
    const std::string written = inUtf8(text);
    writer.String(written.data(), static_cast<rapidjson::SizeType>(written.size()));
}

template <class T>
bool isEmpty(const T& value) {
    if constexpr (requires { value.empty(); }) {
        return value.empty();
    } else if constexpr (requires { value == T{}; }) {
        return value == T{};
    } else {
        return false;
    }
}

/// The members that a record has in JSON, without the braces around them.
template <DescribedRecord T>
void WriteFields(CommandWriter& writer, const T& record) {
    forEachField(record, [&](const char* name, const auto& field, unsigned traits) {
        if constexpr (DescribedRecord<std::remove_cvref_t<decltype(field)>>) {
            if (!*name) return WriteFields(writer, field);
        }
        if (!(traits & kOptional) || !isEmpty(field)) WriteMember(writer, name, field);
    });
}

/// Writes numbers, texts, enumerations as their signed number, and lists of all these. A char array
/// is a text that ends at its first zero byte or fills it. A std::optional is what it holds; with
/// kOptional it is left out when it holds nothing. A record is an object of its fields
/// (base/Record.h), unless it specialises this.
template <class T>
void Write(CommandWriter& writer, const T& value) {
    if constexpr (std::is_same_v<T, bool>) {
        writer.Bool(value);
    } else if constexpr (std::is_enum_v<T>) {
        writer.Int64(static_cast<std::make_signed_t<std::underlying_type_t<T>>>(value));
    } else if constexpr (std::is_integral_v<T> && std::is_signed_v<T>) {
        writer.Int64(value);
    } else if constexpr (std::is_integral_v<T>) {
        writer.Uint64(value);
    } else if constexpr (std::is_floating_point_v<T>) {
        std::isfinite(value) ? writer.Double(value) : writer.Null();
    } else if constexpr (std::is_array_v<T>) {
        writeText(writer, {value, strnlen(value, sizeof value)});
    } else if constexpr (std::is_same_v<T, orv::string>) {
        writeText(writer, value.view());
    } else if constexpr (requires { value.has_value(); }) {
        value ? Write(writer, *value) : static_cast<void>(writer.Null());
    } else if constexpr (DescribedRecord<T>) {
        writer.StartObject();
        WriteFields(writer, value);
        writer.EndObject();
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        writeText(writer, value);
    } else if constexpr (requires { value.begin() != value.end(); }) {
        writer.StartArray();
        for (const auto& element : value) Write(writer, element);
        writer.EndArray();
    } else {
        static_assert(!sizeof(T), "include the header that describes this record");
    }
}

template <class T>
void WriteMember(CommandWriter& writer, const char* key, const T& value) {
    writer.Key(key);
    Write(writer, value);
}

}  // namespace Orvane::Json
