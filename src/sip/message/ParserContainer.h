/*
 * Keeps the values of one header in order, as a thin layer over a vector whose rules for iterators
 * and references apply here too.
 */
#pragma once

#include <utility>
#include <vector>

namespace resip {

/// The values of a header that may have several.
template <typename Value>
class ParserContainer {
public:
    using value_type = Value;
    using iterator = typename std::vector<Value>::iterator;
    using const_iterator = typename std::vector<Value>::const_iterator;

    bool empty() const noexcept { return mValues.empty(); }
    std::size_t size() const noexcept { return mValues.size(); }
    void clear() noexcept { mValues.clear(); }

    // As with a vector, front(), back() and pop_front() need a value to be there; ask empty()
    // first.
    Value& front() { return mValues.front(); }
    const Value& front() const { return mValues.front(); }
    Value& back() { return mValues.back(); }
    const Value& back() const { return mValues.back(); }
    void push_back(Value value) { mValues.push_back(std::move(value)); }
    template <typename... Arguments>
    void emplace_back(Arguments&&... arguments) {
        mValues.emplace_back(std::forward<Arguments>(arguments)...);
    }
    // Moves all values one place on, so references and iterators from before are no longer valid.
    void push_front(Value value) { mValues.insert(mValues.begin(), std::move(value)); }
    void pop_front() { mValues.erase(mValues.begin()); }
    // Gives back the position behind the erased value, to go on from in a loop.
    iterator erase(iterator position) { return mValues.erase(position); }

    iterator begin() noexcept { return mValues.begin(); }
    iterator end() noexcept { return mValues.end(); }
    const_iterator begin() const noexcept { return mValues.begin(); }
    const_iterator end() const noexcept { return mValues.end(); }

private:
    std::vector<Value> mValues;
};

}  // namespace resip
