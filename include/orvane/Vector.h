/*
 * Keeps elements in one contiguous block that three pointers describe. Additions construct behind
 * the last element; when room runs out, a larger block is filled from the old one and swapped in.
 * The old block comes back to the caller, so that an argument lying in it outlives the move.
 * Growth invalidates pointers and iterators.
 */
#pragma once

#include <orvane/Allocator.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <new>
#include <utility>

namespace orv {

/// The list type of the API. Growth takes half as much again as needed; only a copy, which is
/// allocated to its exact size, ever holds less than before.
template <class T, class Allocator = allocator>
class vector {
public:
    using value_type = T;
    using size_type = std::size_t;
    using reference = T&;
    using const_reference = const T&;
    using iterator = T*;
    using const_iterator = const T*;

    vector() noexcept = default;
    // Since vector() has finished by then, the destructor still frees the block if copying an
    // element throws.
    vector(std::initializer_list<T> values) : vector() { copy(values.begin(), values.end()); }
    vector(const vector& other) : vector() { copy(other.begin(), other.end()); }
    vector(vector&& other) noexcept : vector() { swap(other); }
    ~vector() {
        clear();
        // A vector that never had a block passes null and 0.
        Allocator::static_deallocate(m_begin, capacity() * sizeof(T));
    }

    // The copy or move is made in the parameter, which then carries the old elements away;
    // assigning a vector to itself works too.
    vector& operator=(vector other) noexcept {
        swap(other);
        return *this;
    }

    void reserve(std::size_t count) {
        if (count > capacity()) moveToBlock(count);
    }

    /// Inserts copies of the range, which may lie in this vector.
    void insert(const T* position, const T* first, const T* last) {
        // Taken as an index because append may replace the block. Inserting 8, 9 at index 1 of 1,
        // 2, 3 gives 1, 2, 3, 8, 9, which the rotation turns into 1, 8, 9, 2, 3.
        const std::size_t index = distance(m_begin, position);
        const std::size_t oldSize = size();
        append(first, last);
        std::rotate(m_begin + index, m_begin + oldSize, m_end);
    }

    void push_back(const T& value) { append(std::addressof(value), std::addressof(value) + 1); }
    void push_back(T&& value) {
        if (m_end != m_capacityEnd) {
            emplace(std::move(value));
        } else {
            T taken = std::move(value);  // it may lie in the old block
            moveToBlock(grown(size() + 1));
            emplace(std::move(taken));
        }
    }

    /// Gives back the element behind the last erased one.
    iterator erase(const T* position) { return erase(position, position + 1); }
    iterator erase(const T* first, const T* last) {
        T* const gap = m_begin + (first - m_begin);
        // An empty range is left out, as it would move each later element onto itself. Erasing
        // indexes 1 and 2 of five elements moves the last two forward and destroys the two places
        // left at the end.
        T* const newEnd = first == last ? m_end : std::move(gap + (last - first), m_end, gap);
        std::destroy(newEnd, m_end);
        m_end = newEnd;
        return gap;
    }

    /// Keeps the block.
    void clear() noexcept {
        std::destroy(m_begin, m_end);
        m_end = m_begin;
    }

    std::size_t size() const noexcept { return distance(m_begin, m_end); }
    std::size_t capacity() const noexcept { return distance(m_begin, m_capacityEnd); }
    bool empty() const noexcept { return m_begin == m_end; }

    T& operator[](std::size_t index) noexcept { return m_begin[index]; }
    const T& operator[](std::size_t index) const noexcept { return m_begin[index]; }
    // This and back need at least one element; nothing checks it.
    T& front() noexcept { return *m_begin; }
    const T& front() const noexcept { return *m_begin; }
    T& back() noexcept { return m_end[-1]; }
    const T& back() const noexcept { return m_end[-1]; }
    iterator begin() noexcept { return m_begin; }
    iterator end() noexcept { return m_end; }
    const_iterator begin() const noexcept { return m_begin; }
    const_iterator end() const noexcept { return m_end; }

    void swap(vector& other) noexcept {
        std::swap(m_begin, other.m_begin);
        std::swap(m_end, other.m_end);
        std::swap(m_capacityEnd, other.m_capacityEnd);
    }

private:
    static std::size_t distance(const T* first, const T* last) noexcept {
        return static_cast<std::size_t>(last - first);
    }
    // Needing 4 gives 6, needing 7 gives 10; needing 1 gives just 1.
    static std::size_t grown(std::size_t needed) { return needed + needed / 2; }

    void copy(const T* first, const T* last) {
        reserve(distance(first, last));
        append(first, last);
    }

    void append(const T* first, const T* last) {
        const std::size_t count = distance(first, last);
        if (count > distance(m_end, m_capacityEnd)) {
            // `old` lives until the copying is done. A range inside it is looked up again in the
            // new block, since its elements may have been moved from.
            const vector old = moveToBlock(grown(size() + count));
            if (old.holds(first)) first = m_begin + (first - old.m_begin);
            m_end = std::uninitialized_copy_n(first, count, m_end);
        } else {
            m_end = std::uninitialized_copy(first, last, m_end);
        }
    }

    // Needs free room. The end advances only after the constructor succeeds, so a throw leaves no
    // unbuilt element counted.
    template <class Value>
    void emplace(Value&& value) {
        ::new (static_cast<void*>(m_end)) T(std::forward<Value>(value));
        ++m_end;
    }

    /// Gives back the old block with what the moves left in it. Whoever adds an element that may
    /// lie there keeps it until then.
    vector moveToBlock(std::size_t count) {
        static_assert(alignof(T) <= alignof(std::max_align_t),
                      "more than the allocator aligns for");
        vector block;
        // A product too large for size_t becomes SIZE_MAX instead of wrapping to a small block.
        const std::size_t bytes = count > SIZE_MAX / sizeof(T) ? SIZE_MAX : count * sizeof(T);
        block.m_begin = block.m_end = static_cast<T*>(Allocator::static_allocate(bytes));
        block.m_capacityEnd = block.m_begin + count;
        // Elements whose move may throw are copied if they can be, so a failure leaves this vector
        // as it was.
        for (T& element : *this) block.emplace(std::move_if_noexcept(element));
        swap(block);
        return block;
    }

    bool holds(const T* element) const noexcept {
        // std::less orders pointers into unrelated blocks too, where a plain < promises nothing.
        return !std::less<>()(element, m_begin) && std::less<>()(element, m_end);
    }

    // All null until the first block; afterwards m_begin <= m_end <= m_capacityEnd.
    T* m_begin = nullptr;
    T* m_end = nullptr;
    T* m_capacityEnd = nullptr;
};

}  // namespace orv
