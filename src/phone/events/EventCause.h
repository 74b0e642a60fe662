#pragma once

#include <memory>
#include <utility>

namespace Orvane {

/// What brings events about: each call to a handler that is made on this thread, while an
/// EventCause stands there, holds on to its token until the application has heard it, or never
/// will.
class EventCause {
public:
    using Token = std::shared_ptr<const void>;

    EventCause() : mOuter(std::exchange(sCurrent, this)) {}
    ~EventCause() { sCurrent = mOuter; }
    EventCause(const EventCause&) = delete;
    EventCause& operator=(const EventCause&) = delete;

    /// The token of the calls to come. Does nothing where no cause stands.
    static void set(Token token) {
        if (sCurrent) sCurrent->mToken = std::move(token);
    }
    static Token token() { return sCurrent ? sCurrent->mToken : nullptr; }

private:
    static inline thread_local EventCause* sCurrent = nullptr;

    EventCause* const mOuter;
    Token mToken;
};

}  // namespace Orvane
