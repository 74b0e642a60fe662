#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

#include "ParameterGrammar.h"
#include "ParameterView.h"
#include "base/Data.h"

namespace resip {

struct Parameter {
    Data name;
    Data value;           ///< without quotes and escapes
    bool isFlag = false;  ///< stands there without "=" and value
};

/// Marks bytes of a received message. A value made from them looks at them, also after a move, so
/// the message has to outlive it. Copies, and a value that was changed, have bytes of their own.
struct Received {
    std::string_view bytes;
};

/// What URIs, name-addrs, Vias and tokens have in common: the text that they are written as, some
/// of it parameters.
///
/// The text is the value. It is cut into parts, which follow each other without a gap, when the
/// value is made. Nothing is decoded before somebody asks for it, and a change replaces the bytes
/// of one part alone: all others go out as they came in.
class WrittenValue {
public:
    static constexpr std::size_t kLongest = 65535;

    std::string_view text() const noexcept { return mReceived.data() ? mReceived : mOwn; }
    bool empty() const noexcept { return text().empty(); }

    // ---- Parameters. Names compare without case; of a repeated name the first one counts.

    bool hasParam(std::string_view name) const noexcept;
    /// "" for a flag, and when there is none.
    Data param(std::string_view name) const;
    /// The value as it is written. Valid until this object changes.
    std::string_view rawParam(std::string_view name) const noexcept;

    /// Escapes or quotes `value` where that is needed; text in quotes goes into a header as it is.
    void setParam(std::string_view name, std::string_view value);
    void setFlag(std::string_view name);
    void removeParam(std::string_view name);
    void clearParams();

    /// All of them, in order.
    std::vector<Parameter> params() const;
    /// Those that no standard of the stack defines, such as feature tags.
    std::vector<Parameter> unknownParams() const;

protected:
    /// Derived classes name their parts from 0; the parameters are always this one.
    static constexpr int kParameters = 4;
    static constexpr int kParts = 6;

    explicit WrittenValue(ParameterGrammar grammar) noexcept : mGrammar(grammar) {}
    WrittenValue(ParameterGrammar grammar, std::string_view text);
    WrittenValue(ParameterGrammar grammar, Received text);
    WrittenValue(const WrittenValue& other);
    WrittenValue(WrittenValue&& other) noexcept;
    WrittenValue& operator=(const WrittenValue& other);
    WrittenValue& operator=(WrittenValue&& other) noexcept;
    ~WrittenValue() = default;

    ParameterView parameters() const noexcept { return ParameterView(part(kParameters)); }

    std::string_view part(int index) const noexcept {
        const std::size_t start = index ? mEnds[index - 1] : 0;
        return text().substr(start, mEnds[index] - start);
    }
    /// For the cutting, from front to back: the part goes up to this position in text().
    void endPart(int index, const char* position) noexcept {
        const auto end = static_cast<std::uint16_t>(position - text().data());
        for (int i = index; i < kParts; ++i) mEnds[i] = end;
    }
    void replacePart(int index, std::string_view by);

    /// Takes the place of every parameter of that name. An empty `text` only removes them.
    void replaceParam(std::string_view name, std::string_view text);

private:
    void forget() noexcept;

    std::string_view mReceived;  ///< no data: the text is mOwn
    std::string mOwn;
    std::array<std::uint16_t, kParts> mEnds{};
    ParameterGrammar mGrammar;
};

std::ostream& operator<<(std::ostream& out, const WrittenValue& value);

}  // namespace resip
