/*
 * Keeps a header value as one text with the end offset of each part, and changes it by replacing
 * the bytes of a part. The text is either a view of a received message or a string of its own; the
 * first change copies the view into the string. Setters for parameters build the new text of all
 * parameters and pass through replacePart(), which checks it and moves the offsets.
 */
#include "WrittenValue.h"

#include <ostream>
#include <utility>

#include "Characters.h"

namespace resip {
namespace {

/// `text`: the value, or what makes it too long.
void checkLength(std::size_t length, std::string_view text) {
    if (length <= WrittenValue::kLongest) return;
    throw ParseException("a value of " + Data(length) +
                         " bytes is too long for a header: " + Data(text.substr(0, 40)) + "...");
}

/// The start of a parameter's text.
Data named(std::string_view name) {
    if (!consistsOf(kToken, name)) throw ParseException("no name for a parameter");
    return ";" + Data(name);
}

}  // namespace

WrittenValue::WrittenValue(ParameterGrammar grammar, std::string_view text)
    : mOwn(text), mGrammar(grammar) {
    checkLength(text.size(), text);
    // A line break in text from a caller would end the header field and begin another one.
    refuse(kLineBreaks, text);
}

WrittenValue::WrittenValue(ParameterGrammar grammar, Received text)
    : mReceived(text.bytes), mGrammar(grammar) {
    checkLength(text.bytes.size(), text.bytes);
}

WrittenValue::WrittenValue(const WrittenValue& other)
    : mOwn(other.text()), mEnds(other.mEnds), mGrammar(other.mGrammar) {}

// The ends are offsets and not pointers, so they still fit when the string's bytes have moved. The
// source is emptied along with its ends, which would otherwise point behind its text.
WrittenValue::WrittenValue(WrittenValue&& other) noexcept
    : mReceived(other.mReceived),
      mOwn(std::move(other.mOwn)),
      mEnds(other.mEnds),
      mGrammar(other.mGrammar) {
    other.forget();
}

WrittenValue& WrittenValue::operator=(const WrittenValue& other) {
    // The copy is complete before anything here changes: if it throws, the old value stays.
    return *this = WrittenValue(other);
}

WrittenValue& WrittenValue::operator=(WrittenValue&& other) noexcept {
    if (this == &other) return *this;
    mReceived = other.mReceived;
    mOwn = std::move(other.mOwn);
    mEnds = other.mEnds;
    other.forget();
    return *this;
}

void WrittenValue::forget() noexcept {
    mReceived = {};
    mOwn.clear();
    mEnds = {};
}

bool WrittenValue::hasParam(std::string_view name) const noexcept {
    return parameters().find(name).has_value();
}

std::string_view WrittenValue::rawParam(std::string_view name) const noexcept {
    const auto item = parameters().find(name);
    return item ? item->value : std::string_view();
}

Data WrittenValue::param(std::string_view name) const {
    return decodeParameter(mGrammar, rawParam(name));
}

void WrittenValue::setParam(std::string_view name, std::string_view value) {
    const Data written = encodeParameter(mGrammar, value);
    replaceParam(name, written.empty() ? named(name) : named(name) + "=" + written);
}

void WrittenValue::setFlag(std::string_view name) {
    replaceParam(name, named(name));
}

void WrittenValue::removeParam(std::string_view name) {
    replaceParam(name, "");
}

void WrittenValue::clearParams() {
    replacePart(kParameters, "");
}

std::vector<Parameter> WrittenValue::params() const {
    std::vector<Parameter> result;
    for (const auto& item : parameters()) {
        result.push_back({item.name, decodeParameter(mGrammar, item.value), item.isFlag});
    }
    return result;
}

std::vector<Parameter> WrittenValue::unknownParams() const {
    std::vector<Parameter> result = params();
    std::erase_if(result,
                  [this](const Parameter& p) { return isKnownParameter(mGrammar, p.name); });
    return result;
}

void WrittenValue::replaceParam(std::string_view name, std::string_view text) {
    // Built aside, because the items are views of the text that is about to change. With ";b=4"
    // for b, ";a=1;B=2;b=3" becomes ";a=1;b=4": the first match takes the new text and leaves it
    // empty for later ones. Without a match it is appended at the end.
    std::string all;
    for (const auto& item : parameters()) {
        if (!equalsNoCase(item.name, name)) {
            all += item.text;
        } else {
            all += std::exchange(text, {});
        }
    }
    replacePart(kParameters, all += text);
}

void WrittenValue::replacePart(int index, std::string_view by) {
    const std::size_t start = index ? mEnds[index - 1] : 0;
    const std::size_t length = mEnds[index] - start;
    // Both checks come before the first change, so a refused text leaves the value as it was. The
    // limit also keeps each end within 16 bits.
    checkLength(text().size() - length + by.size(), by);
    refuse(kLineBreaks, by);

    if (mReceived.data()) mOwn = std::exchange(mReceived, {});
    mOwn.replace(start, length, by);
    // This part and all behind it shift alike: ":80" in place of ":5060" turns an end of 21 into
    // 19.
    for (int i = index; i < kParts; ++i) {
        mEnds[i] = static_cast<std::uint16_t>(mEnds[i] - length + by.size());
    }
}

std::ostream& operator<<(std::ostream& out, const WrittenValue& value) {
    return out << value.text();
}

}  // namespace resip
