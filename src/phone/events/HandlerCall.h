#pragma once

#include <cstdint>
#include <tuple>
#include <type_traits>
#include <utility>

#include "EventCause.h"
#include "reactor/ReadCallback.h"

namespace Orvane {

/// Marks a handler that hears events at once, on the worker, instead of through the queue.
class EventSyncHandlerBase {};

/// The mark is one, however many interfaces an observer listens through.
template <typename Handler>
class EventSyncHandler : public Handler, public virtual EventSyncHandlerBase {};

/// False for null and for the two values that stand for "no handler" in places where null means
/// something else. Nothing else may look at a handler before this did.
inline bool isCallableHandler(const void* handler) {
    const auto value = reinterpret_cast<std::uintptr_t>(handler);
    return value != 0 && value != 0xDEADBEEF && value != 0xDEADBEFF;
}

/// The complete object behind a handler, which may be known by several of its bases; null for what
/// cannot be called.
template <typename Handler>
const void* objectOf(Handler* handler) {
    return isCallableHandler(handler) ? dynamic_cast<const void*>(handler) : nullptr;
}

/// One event on its way to one application handler, with copies of what it tells.
class HandlerCall : public resip::ReadCallbackBase {
public:
    /// Whether this call comes from `source` and goes to `object`: see `objectOf`.
    bool isFor(const void* source, const void* object) const {
        return source == mSource && object == mObject;
    }

protected:
    HandlerCall(const void* source, const void* object) : mSource(source), mObject(object) {}

private:
    const void* const mSource;
    const void* const mObject;
    const EventCause::Token mCause = EventCause::token();
};

template <typename Handler, typename Member, typename... Args>
class TypedHandlerCall final : public HandlerCall {
public:
    TypedHandlerCall(const void* source, Handler* handler, Member member, const Args&... args)
        : TypedHandlerCall(source, handler, member, std::tuple<Args...>(args...)) {}
    TypedHandlerCall(const void* source, Handler* handler, Member member, std::tuple<Args...> args)
        : HandlerCall(source, objectOf(handler)),
          mHandler(handler),
          mMember(member),
          mArgs(std::move(args)) {}

    void operator()() override {
        std::apply([this](const Args&... args) { (mHandler->*mMember)(args...); }, mArgs);
    }

private:
    Handler* const mHandler;
    const Member mMember;
    const std::tuple<Args...> mArgs;
};

/// The class that a pointer to member belongs to.
template <typename Member>
struct MemberClass;
template <typename Result, typename Class, typename... Args>
struct MemberClass<Result (Class::*)(Args...)> {
    using type = Class;
};

}  // namespace Orvane
