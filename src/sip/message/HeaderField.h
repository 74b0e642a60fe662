#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Headers.h"

namespace resip {

/// The value, or the values, of one header of a message, cut apart.
class HeaderField {
public:
    virtual ~HeaderField() = default;
    virtual std::unique_ptr<HeaderField> clone() const = 0;
    /// One text a line of the message.
    virtual void write(std::string_view name, std::string& out) const = 0;
    /// Whether it still says what `received`, the message's bytes, say.
    virtual bool isUnchanged(std::string_view received) const noexcept = 0;
};

/// Whether `value` still looks at `received`.
template <typename Value>
bool looksAt(std::string_view received, const Value& value) noexcept {
    if constexpr (std::is_same_v<Value, Auth>) {
        return false;
    } else {
        const char* const at = value.text().data();
        return std::less_equal<>()(received.data(), at) &&
               std::less<>()(at, received.data() + received.size());
    }
}

void writeHeaderLine(std::string_view name, std::string_view value, std::string& out);

/// Takes the first value off a line like "a, b", but does not cut inside quotes or brackets. ""
/// when none is left.
std::string_view takeValue(std::string_view& line);

template <typename Value>
class TypedHeaderField final : public HeaderField {
public:
    TypedHeaderField() = default;
    template <typename Lines>
    explicit TypedHeaderField(const Lines& lines) : value(Received{*lines.begin()}) {}

    std::unique_ptr<HeaderField> clone() const override {
        return std::make_unique<TypedHeaderField>(*this);
    }
    void write(std::string_view name, std::string& out) const override {
        writeHeaderLine(name, value.text(), out);
    }
    bool isUnchanged(std::string_view received) const noexcept override {
        return looksAt(received, value);
    }

    Value value;
};

template <typename Value>
class TypedHeaderField<ParserContainer<Value>> final : public HeaderField {
public:
    TypedHeaderField() = default;
    template <typename Lines>
    explicit TypedHeaderField(const Lines& lines) {
        for (std::string_view line : lines) {
            if constexpr (std::is_same_v<Value, Auth>) {  // its parameters are separated by commas
                value.push_back(Value(Received{line}));
            } else {
                for (auto one = takeValue(line); !one.empty(); one = takeValue(line)) {
                    value.push_back(Value(Received{one}));
                }
            }
        }
        mReceivedCount = value.size();
    }

    std::unique_ptr<HeaderField> clone() const override {
        return std::make_unique<TypedHeaderField>(*this);
    }
    void write(std::string_view name, std::string& out) const override {
        if constexpr (std::is_same_v<Value, Auth> || std::is_same_v<Value, Via>) {
            for (const Value& one : value) writeHeaderLine(name, one.text(), out);
        } else if (!value.empty()) {
            std::string all;
            for (const Value& one : value) {
                if (!all.empty()) all += ", ";
                all += one.text();
            }
            writeHeaderLine(name, all, out);
        }
    }

    bool isUnchanged(std::string_view received) const noexcept override {
        return value.size() == mReceivedCount &&
               std::all_of(value.begin(), value.end(),
                           [&](const Value& one) { return looksAt(received, one); });
    }

    ParserContainer<Value> value;

private:
    std::size_t mReceivedCount = 0;
};

}  // namespace resip
