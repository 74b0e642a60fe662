#pragma once

#include "EventHandler.h"

namespace Orvane {

/// The part of an event source that the phone and the application pump.
class EventSourceBase {
public:
    EventSourceBase(resip::Reactor* sdkReactor, std::shared_ptr<CallbackFifoHolder> callbackFifo)
        : mSdkReactor(sdkReactor), mCallbackFifo(std::move(callbackFifo)) {}
    /// Ends the source: events are dropped and `process` returns -1 from here on.
    virtual ~EventSourceBase() { mCallbackFifo->shutDown(); }
    EventSourceBase(const EventSourceBase&) = delete;
    EventSourceBase& operator=(const EventSourceBase&) = delete;

    /// Any application thread: CallbackFifoHolder::process.
    virtual int process(int timeout) { return CallbackFifoHolder::process(mCallbackFifo, timeout); }
    /// Lets waiting `process` calls go, or else the next one, and gives the worker a turn.
    virtual void interruptProcess() {
        mCallbackFifo->interruptWaiters();
        mSdkReactor->interrupt();
    }

    const std::shared_ptr<CallbackFifoHolder>& callbackFifo() const { return mCallbackFifo; }
    resip::Reactor* sdkReactor() const { return mSdkReactor; }

private:
    resip::Reactor* const mSdkReactor;
    const std::shared_ptr<CallbackFifoHolder> mCallbackFifo;
};

/// Base of a module that reports to handlers: one queue, and one EventHandler for each interface.
///
///     class Thing : public EventSource2<EventHandler<ThingHandler>> { ... };
///     Thing::Thing(PhoneInterface* phone) : EventSource2(phone, true, LogSubsystem::MEDIA) {}
///     fireEvent({}, "ThingHandler::onChanged", &ThingHandler::onChanged, handle, handle, event);
template <typename... Parts>
class EventSource2 : public EventSourceBase, public Parts... {
public:
    EventSource2(resip::Reactor* sdkReactor, std::shared_ptr<CallbackFifoHolder> callbackFifo,
                 bool logEvents, const LogSubsystem& logSubsystem)
        : EventSourceBase(sdkReactor, callbackFifo),
          Parts(sdkReactor, callbackFifo, logEvents, logSubsystem)... {}
    /// A source that `phone` pumps.
    EventSource2(EventSourcePhone* phone, bool logEvents, const LogSubsystem& logSubsystem)
        : EventSource2(phone->getSdkReactor(), std::make_shared<CallbackFifoHolder2>(phone),
                       logEvents, logSubsystem) {}

    using Parts::addAppHandler...;
    using Parts::addSdkObserver...;
    using Parts::addSharedSdkObserver...;
    using Parts::removeAppHandler...;
    using Parts::removeSdkObserver...;
    using Parts::removeSharedSdkObserver...;
    using Parts::removeSyncHandler...;

    /// EventHandler::fireEvent of the part whose handlers have `member`.
    template <typename Filter, typename Member, typename... Args>
    void fireEvent(const Filter& filter, const char* name, Member member, const Args&... args) {
        using Interface = typename MemberClass<Member>::type;
        (fireIn<Parts, Interface>(filter, name, member, args...), ...);
    }
    template <typename Member, typename... Args>
    void fireEvent(null_filter_t filter, const char* name, Member member, const Args&... args) {
        fireEvent<null_filter_t>(filter, name, member, args...);
    }

private:
    template <typename Part, typename Interface, typename... Args>
    void fireIn(const Args&... args) {
        using Handler = typename Part::HandlerType;
        if constexpr (std::is_base_of_v<Handler, Interface> ||
                      std::is_base_of_v<Interface, Handler>) {
            Part::fireEvent(args...);
        }
    }
};

}  // namespace Orvane
