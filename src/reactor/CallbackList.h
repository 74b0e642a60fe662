#pragma once

#include <memory>
#include <utility>

#include "ReadCallback.h"

namespace resip {

/// Callbacks in order, linked through themselves: adding one allocates nothing.
class CallbackList {
public:
    CallbackList() = default;
    ~CallbackList() {
        while (!empty()) pop();
    }
    CallbackList(CallbackList&& other) noexcept { swap(other); }
    CallbackList& operator=(CallbackList&& other) noexcept {
        CallbackList(std::move(other)).swap(*this);
        return *this;
    }

    bool empty() const noexcept { return !mFirst; }

    void push(std::unique_ptr<ReadCallbackBase> callback) noexcept {
        ReadCallbackBase* const last = callback.release();
        last->mNext = nullptr;
        (mFirst ? mLast->mNext : mFirst) = last;
        mLast = last;
    }

    std::unique_ptr<ReadCallbackBase> pop() noexcept {
        std::unique_ptr<ReadCallbackBase> callback(mFirst);
        mFirst = mFirst->mNext;
        return callback;
    }

    void swap(CallbackList& other) noexcept {
        std::swap(mFirst, other.mFirst);
        std::swap(mLast, other.mLast);
    }

private:
    ReadCallbackBase* mFirst = nullptr;
    ReadCallbackBase* mLast = nullptr;  ///< of any value when the list is empty
};

}  // namespace resip
