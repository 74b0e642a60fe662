/*
 * Walks through parameters without copying them. The iterator cuts one item at a time from the
 * rest of the text, and find() and check() are loops over it. An item with empty text marks the
 * end.
 */
#include "ParameterView.h"

namespace resip {
namespace {

constexpr int kMostParameters = 128;

std::string_view withoutTrailingBlanks(std::string_view text) {
    return text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
}

}  // namespace

bool skipQuoted(ParseBuffer& in) noexcept {
    in.skipIf('"');
    for (;;) {
        const std::string_view text = in.skipTo('"');
        if (!in.skipIf('"')) return false;
        // Behind an odd number of backslashes the quote is one of the text.
        const std::size_t backslashes = text.size() - (text.find_last_not_of('\\') + 1);
        // For a\\" the text is three characters with the last other one at 0, so 3 - 1 = 2
        // backslashes and the quote closes.
        if (backslashes % 2 == 0) return true;
    }
}

ParameterView::Iterator& ParameterView::Iterator::operator++() noexcept {
    mItem = {};
    const char* const start = mRest.position();
    mRest.skipWhile("=; \t\r\n");  // a stray ";" is no parameter
    if (mRest.eof()) return *this;

    // At least one character is left here, so an item has a name and the walk moves on.
    mItem.name = mRest.skipToAny("=; \t\r\n");
    mRest.skipBlanks();
    if (mRest.skipIf('=')) {
        mRest.skipBlanks();
        const char* const value = mRest.position();
        // A ";" in quotes belongs to the value, so the search for the next one starts behind them.
        if (mRest.at('"')) skipQuoted(mRest);
        mRest.skipTo(';');
        mItem.isFlag = false;
        mItem.value = withoutTrailingBlanks(mRest.data(value));
    } else {
        mRest.skipTo(';');
    }
    mItem.text = mRest.data(start);
    return *this;
}

std::optional<ParameterView::Item> ParameterView::find(std::string_view name) const noexcept {
    for (const Item& item : *this) {
        if (equalsNoCase(item.name, name)) return item;
    }
    return std::nullopt;
}

void ParameterView::check() const {
    // A parameter takes at least one character, so 128 characters cannot hold more than 128 of
    // them.
    if (mText.size() <= kMostParameters && mText.find('"') == mText.npos) return;  // nearly all
    int count = 0;
    for (const Item& item : *this) {
        if (++count > kMostParameters) throw ParseException("too many parameters");
        // Quotes enclose a value, or others would see its end somewhere else.
        ParseBuffer value(item.value);
        const bool isClosed = !value.at('"') || skipQuoted(value);
        const std::string_view rest = item.isFlag ? item.text : value.rest();
        // a="x" leaves an empty rest and passes; a=x"y" has quotes inside the value and is
        // refused.
        if (!isClosed || item.name.find('"') != rest.npos || rest.find('"') != rest.npos) {
            throw ParseException("a quote without its end");
        }
    }
}

}  // namespace resip
