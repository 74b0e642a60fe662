#pragma once

#include <iterator>
#include <optional>
#include <string_view>

#include "base/ParseBuffer.h"

namespace resip {

/// The parameters in a text like `;name=value;flag`, from front to back. It looks at the caller's
/// bytes, which must outlive it and what it gives out, and allocates nothing.
class ParameterView {
public:
    struct Item {
        std::string_view name;
        std::string_view value;  ///< as written, with its quotes and escapes
        std::string_view text;   ///< all of it, ";" included
        bool isFlag = true;      ///< there is no "="
    };

    class Iterator {
    public:
        explicit Iterator(std::string_view text) noexcept : mRest(text) { ++*this; }
        const Item& operator*() const noexcept { return mItem; }
        const Item* operator->() const noexcept { return &mItem; }
        Iterator& operator++() noexcept;
        bool operator==(std::default_sentinel_t) const noexcept { return mItem.text.empty(); }

    private:
        ParseBuffer mRest;
        Item mItem;
    };

    explicit ParameterView(std::string_view text) noexcept : mText(text) {}
    Iterator begin() const noexcept { return Iterator(mText); }
    std::default_sentinel_t end() const noexcept { return {}; }

    /// The first of that name, whatever its case.
    std::optional<Item> find(std::string_view name) const noexcept;

    /// Throws a ParseException when a quoted text does not end or there are more than 128.
    void check() const;

private:
    std::string_view mText;
};

/// Skips a text in quotes, and tells whether it had its closing one.
bool skipQuoted(ParseBuffer& in) noexcept;

}  // namespace resip
