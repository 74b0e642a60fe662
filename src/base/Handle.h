#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <ostream>

#include "BaseException.h"

namespace resip {

template <typename T>
class Handle;

class HandleException final : public BaseException {
public:
    using BaseException::BaseException;
    const char* name() const noexcept override { return "HandleException"; }
};

/// Base of an object that handles name. Its id never comes again in this process.
class Handled {
public:
    Handled(const Handled&) = delete;
    Handled& operator=(const Handled&) = delete;

protected:
    Handled();
    ~Handled() { mLife->ended = true; }

private:
    template <typename T>
    friend class Handle;

    struct Life {
        explicit Life(std::uint64_t id) : id(id) {}
        const std::uint64_t id;
        bool ended = false;
    };
    [[noreturn]] static void refuse(const Life* life);

    const std::shared_ptr<Life> mLife;
};

/// Names an object that may go at any time. Copy and compare it on any thread; ask for the object
/// only on the thread where the object lives. A handle may outlive everything.
template <typename T>
class Handle {
public:
    /// Names nothing; its id is 0.
    Handle() = default;
    explicit Handle(T& object) : mObject(&object), mLife(object.Handled::mLife) {}
    /// The same object as one of its bases, under the same id.
    template <typename Derived>
    requires std::is_convertible_v<Derived*, T*> Handle(const Handle<Derived>& other)
        : mObject(other.mObject), mLife(other.mLife) {}

    bool isValid() const noexcept { return mLife && !mLife->ended; }
    std::uint64_t getId() const noexcept { return mLife ? mLife->id : 0; }

    /// Throws a HandleException when the object is gone, or never was.
    T* get() const {
        if (!isValid()) Handled::refuse(mLife.get());
        return mObject;
    }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }

    friend bool operator==(const Handle& a, const Handle& b) noexcept {
        return a.getId() == b.getId();
    }
    friend std::strong_ordering operator<=>(const Handle& a, const Handle& b) noexcept {
        return a.getId() <=> b.getId();
    }
    friend std::ostream& operator<<(std::ostream& out, const Handle& handle) {
        return out << handle.getId();
    }

private:
    template <typename>
    friend class Handle;

    T* mObject = nullptr;
    std::shared_ptr<Handled::Life> mLife;
};

}  // namespace resip
