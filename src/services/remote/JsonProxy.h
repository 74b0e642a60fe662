#pragma once

#include <optional>

#include "JsonProxyModule.h"
#include "phone/PhoneInterface.h"
#include "phone/events/EventSource.h"

namespace Orvane::JsonApi {

/// Where the events of a server's module hold what they tell.
struct EventKeys {
    const char* handle;        ///< whom the event is about
    const char* record = "";   ///< the object with the event's fields; "": they stand beside
    std::int64_t absent = -1;  ///< the handle of an event that names none
};

/// `Manager` of another phone. Operations are described where C++ wants them declared anyway, and
/// events with one line each:
///
///     class ThingJsonProxyInterface final
///         : public JsonApi::JsonProxy<ThingManagerJsonProxy, ThingHandler> {
///     public:
///         explicit ThingJsonProxyInterface(PhoneInterface* phone)
///             : JsonProxy(phone, "ThingJsonApi", {.handle = "thing", .record = "args"}) {
///             answer("createResult", "thing", mCreated);
///             EVENT(onThingChanged);
///         }
///         int enable(ThingHandle thing) override { return REQUEST(thing); }
///         ThingHandle create(const ThingSettings& settings) override {
///             return ASK(mCreated, settings);
///         }
///
///     private:
///         JsonApi::Answers<ThingHandle> mCreated{0};
///     };
///
/// `enable(5)` sends this, so the names of the parameters are part of what the server understands:
///
///     {"moduleId":"ThingJsonApi","functionObject":{"functionName":"enable","thing":5}}
///
/// Handlers, `process` and the hook work as with EventSource.
template <typename Manager, typename Handler, typename Handle = unsigned int>
class JsonProxy : public EventSource<Handle, Handler, EventSyncHandlerBase>,
                  public Manager,
                  public JsonProxyModule {
public:
    using Source = EventSource<Handle, Handler, EventSyncHandlerBase>;
    using HandlerType = Handler;

    int process(int timeout) override { return Source::process(timeout); }
    void interruptProcess() override { Source::interruptProcess(); }
    void setCallbackHook(void (*function)(void*), void* context) override {
        Source::setCallbackHook(function, context);
    }
    int setHandler(Handle handle, Handler* handler) override {
        return Source::setHandler(handle, handler);
    }
    using Source::callbackFifo;

protected:
    JsonProxy(PhoneInterface* phone, const char* serverModule, EventKeys keys)
        : Source(phone->getSdkReactor()), JsonProxyModule(phone, serverModule), mKeys(keys) {
        phone->addUnpumpedQueue(callbackFifo());
    }
    /// Whose events wait in the queue of another proxy.
    JsonProxy(PhoneInterface* phone, const char* serverModule, EventKeys keys,
              const std::shared_ptr<HookedQueue>& queue)
        : Source(phone->getSdkReactor(), queue),
          JsonProxyModule(phone, serverModule),
          mKeys(keys) {}

    /// Whose handler hears the events of `handle`: its own, unless handlers belong to something
    /// else, an account perhaps. None: nobody.
    virtual std::optional<Handle> keyOf(Handle handle) { return handle; }

    /// Use EVENT. The message `name` becomes a call of the handler's `member`; `before` runs first.
    template <typename Result, typename First, typename Event>
    void event(const char* name, Result (Handler::*member)(First, const Event&),
               std::type_identity_t<std::function<void(Handle, const Event&)>> before = {}) {
        on(name, [=, this](const rapidjson::Value& function) {
            logCallback(name);
            const Handle handle = handleOf(function);
            const Event record = recordOf<Event>(function, mKeys.record);
            if (before) before(handle, record);
            if (const auto key = keyOf(handle)) {
                this->fireEvent(name, member, *key, handle, record);
            }
        });
    }
    /// The same for a handler of another kind, which gets 0 for a handle. `key` holds the record.
    template <typename Listener, typename Event>
    void state(const char* name, const char* key, Listener*& listener,
               int (Listener::*member)(int, const Event&)) {
        on(name, [=, this, &listener](const rapidjson::Value& function) {
            this->deliver(listener, member, 0, recordOf<Event>(function, key));
        });
    }

    /// On the worker at once, so that whoever asks there can also take it back there.
    template <typename Work>
    void post(Work work) {
        resip::Reactor* const worker = phone()->getSdkReactor();
        if (worker->isCurrentThread()) return static_cast<void>(work());
        worker->post(resip::makeStaticReadCallback(std::move(work)));
    }

    Handle handleOf(const rapidjson::Value& function) const {
        Handle handle = static_cast<Handle>(mKeys.absent);
        Json::ReadMember(function, mKeys.handle, handle);
        return handle;
    }
    /// What is missing, or of another kind than its field, keeps the record's default.
    template <typename Event>
    static Event recordOf(const rapidjson::Value& function, const char* key) {
        Event record{};
        if constexpr (!std::is_empty_v<Event>) {
            *key ? Json::ReadMember(function, key, record) : Json::Read(function, record);
        }
        return record;
    }

private:
    const EventKeys mKeys;
};

}  // namespace Orvane::JsonApi

/// A message that becomes a call of the handler's member of that name.
#define EVENT(name, ...) this->event(#name, &HandlerType::name __VA_OPT__(, ) __VA_ARGS__)
