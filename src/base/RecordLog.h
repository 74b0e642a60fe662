#pragma once

#include <iomanip>
#include <ostream>

#include "Record.h"

namespace Orvane {

/// Writes a value as the log shows it: a record in braces without its secrets, a list with commas,
/// all else by its own `<<`.
template <typename T>
void writeForLog(std::ostream& out, const T& value) {
    if constexpr (requires { out << value; }) {
        out << value;
    } else if constexpr (DescribedRecord<T>) {
        const char* separator = "{";
        forEachField(value, [&](const char* name, const auto& field, unsigned traits) {
            if (traits & kSecret) return;
            out << std::exchange(separator, ", ") << name << ": ";
            writeForLog(out, field);
        });
        out << '}';
    } else {
        const char* separator = "";
        for (const auto& element : value) {
            out << std::exchange(separator, ", ");
            writeForLog(out, element);
        }
    }
}

/// `LOG_AT(Info, ..., InLines(settings))` writes a line for each field, the colons below each
/// other, and no secret.
template <typename Subject>
struct InLines {
    explicit InLines(const Subject& subject) : subject(subject) {}
    const Subject& subject;
};

template <DescribedRecord T>
std::ostream& operator<<(std::ostream& out, const InLines<T>& lines) {
    std::size_t width = 0;
    forEachField(lines.subject, [&](const char* name, const auto&, unsigned) {
        width = std::max(width, std::strlen(name));
    });
    forEachField(lines.subject, [&](const char* name, const auto& field, unsigned traits) {
        if (traits & kSecret) return;
        out << '\n' << std::setw(static_cast<int>(width)) << name << ": ";
        writeForLog(out, field);
    });
    return out;
}

}  // namespace Orvane
