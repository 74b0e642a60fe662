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
        if (backslashes % 2 == 0) return true;
    }
}

ParameterView::Iterator& ParameterView::Iterator::operator++() noexcept {
    mItem = {};
    const char* const start = mRest.position();
    mRest.skipWhile("=; \t\r\n");  // a stray ";" is no parameter
    if (mRest.eof()) return *this;

    mItem.name = mRest.skipToAny("=; \t\r\n");
    mRest.skipBlanks();
    if (mRest.skipIf('=')) {
        mRest.skipBlanks();
        const char* const value = mRest.position();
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
    ParseBuffer in(mText);
    for (in.skipTo('"'); !in.eof(); in.skipTo('"')) {
        if (!skipQuoted(in)) throw ParseException("a quote without its end");
    }
    if (mText.size() <= kMostParameters) return;  // nearly all
    int count = 0;
    for (auto item = begin(); item != end(); ++item) {
        if (++count > kMostParameters) throw ParseException("too many parameters");
    }
}

}  // namespace resip
