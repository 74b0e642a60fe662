#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "ReactorBinded.h"

namespace resip {

class ReactorWaiter;

/// One unit of work, made on one thread and run once on another. Whoever takes it out of its queue
/// runs and deletes it.
class ReadCallbackBase {
public:
    virtual ~ReadCallbackBase() = default;
    virtual void operator()() = 0;

    /// True when the callback ends its target: the reactor runs it after everything queued before.
    virtual bool releasesTarget() const { return false; }

private:
    friend class CallbackList;
    friend class Reactor;
    ReadCallbackBase* mNext = nullptr;
    ReactorWaiter* mWaiter = nullptr;  ///< whoever sits in Reactor::execute or flush for this
};

/// Calls a member function of one object with copies of the arguments. An argument wrapped in
/// std::ref stays a reference; its owner then waits for the call, as `Reactor::execute` does.
template <typename T, typename Method, typename... Args>
class _ReadCallback : public ReadCallbackBase {
public:
    template <typename... Given>
    _ReadCallback(Method method, T* target, LivenessKey binded, Given&&... args)
        : mBinded(binded), mTarget(target), mMethod(method), mArgs(std::forward<Given>(args)...) {}

    void operator()() override {
        if (mBinded && !ReactorBinded::isAlive(mBinded)) return;
        std::apply([this](auto&... args) { std::invoke(mMethod, mTarget, args...); }, mArgs);
    }

private:
    const LivenessKey mBinded;  ///< 0: the target's owner keeps it alive
    T* const mTarget;
    const Method mMethod;
    std::tuple<Args...> mArgs;
};

/// Calls a function, a lambda or a std::function with copies of the arguments.
template <typename Function, typename... Args>
class StaticReadCallback : public ReadCallbackBase {
public:
    template <typename Callable, typename... Given>
    explicit StaticReadCallback(Callable&& function, Given&&... args)
        : mFunction(std::forward<Callable>(function)), mArgs(std::forward<Given>(args)...) {}

    void operator()() override { std::apply(mFunction, mArgs); }

private:
    Function mFunction;
    std::tuple<Args...> mArgs;
};

/// Wakes or flushes a reader and does nothing.
class ReadCallbackNoOp final : public ReadCallbackBase {
public:
    void operator()() override {}
};

void logDiscarded(const std::type_info& callback);

/// Calls a member function of an object that others own. Once the object is gone the call is
/// dropped, with a line in the log.
template <typename T, typename Method, typename... Args>
class ReadCallbackWeakPtr : public ReadCallbackBase {
public:
    template <typename... Given>
    ReadCallbackWeakPtr(Method method, std::weak_ptr<T> target, Given&&... args)
        : mTarget(std::move(target)), mMethod(method), mArgs(std::forward<Given>(args)...) {}

    void operator()() override {
        const auto target = mTarget.lock();
        if (!target) return logDiscarded(typeid(*this));
        std::apply([&](auto&... args) { std::invoke(mMethod, target, args...); }, mArgs);
    }

private:
    const std::weak_ptr<T> mTarget;
    const Method mMethod;
    std::tuple<Args...> mArgs;
};

/// Binds `method` to `target`. For a class derived from ReactorBinded the callback does nothing
/// once the target has been released; any other target outlives its callbacks.
template <typename Method, typename T, typename... Args>
ReadCallbackBase* makeReadCallback(Method method, T* target, Args&&... args) {
    LivenessKey key = 0;
    if constexpr (std::is_base_of_v<ReactorBinded, T>) {
        key = target ? target->livenessKey() : 0;
        if (!ReactorBinded::isAlive(key)) return new ReadCallbackNoOp;
    }
    return new _ReadCallback<T, Method, std::decay_t<Args>...>(method, target, key,
                                                               std::forward<Args>(args)...);
}

template <typename Method, typename T, typename... Args>
ReadCallbackBase* makeReadCallback(Method method, std::weak_ptr<T> target, Args&&... args) {
    return new ReadCallbackWeakPtr<T, Method, std::decay_t<Args>...>(method, std::move(target),
                                                                     std::forward<Args>(args)...);
}

template <typename Function, typename... Args>
ReadCallbackBase* makeStaticReadCallback(Function&& function, Args&&... args) {
    return new StaticReadCallback<std::decay_t<Function>, std::decay_t<Args>...>(
        std::forward<Function>(function), std::forward<Args>(args)...);
}

}  // namespace resip
