#pragma once

#include <orvane/PhoneInternal.h>

#include <functional>
#include <future>
#include <optional>

#include "ModuleRegistry.h"
#include "PhoneModule.h"
#include "base/Mutex.h"
#include "phone/events/EventPump.h"
#include "phone/events/EventSource2.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane {

class AsioHolder;
class PhoneLogging;

inline std::ostream& operator<<(std::ostream& out, const PhoneErrorEvent&) {
    return out << "PhoneErrorEvent";
}

/// The phone as the library's own modules see it.
///
/// Its state belongs to the worker, which it owns or shares with other phones. It ends when it has
/// been released and no module holds a reference any more.
class PhoneInterface final : public EventSource2<EventHandler<PhoneErrorHandler, null_handle_t>,
                                                 EventHandler<PhoneHandler, null_handle_t>>,
                             public PhoneInternal,
                             public EventSourcePhone,
                             public resip::DeadlineTimerHandler {
public:
    /// Null for a null phone and for one that is not of this library.
    static PhoneInterface* from(Phone* phone) { return dynamic_cast<PhoneInterface*>(phone); }

    /// A phone on `other`'s worker. With a `loggerReactor` it belongs to somebody who delivers the
    /// log already: its own callback logging is refused.
    static PhoneInternal* create(PhoneInternal* other, resip::Reactor* loggerReactor);

    /// A phone for a module's own use. It shares all threads of `outer`, which ends after it.
    static PhoneInterface* createInner(PhoneInterface* outer);
    /// Ends the phone step by step and waits for nobody. Any thread.
    void releaseLater();

    // ---- For modules: where work runs.

    resip::Reactor* getSdkReactor() override { return sdkReactor(); }
    /// Runs what applications registered on event queues, so that it never holds up the worker.
    resip::Reactor* callbackReactor() const { return mCallbackReactor; }
    const std::shared_ptr<AsioHolder>& asioHolder() const { return mAsio; }

    // ---- For modules: the registry.

    /// Finds a phone's module by its fixed name, or has it made on the worker. Null when the phone
    /// is null or ending. The body of every manager's `getInterface`:
    ///
    ///     return PhoneInterface::getOrCreateModule<ThingInterface>(phone, "ThingInterface");
    ///
    /// The module's constructor gets the phone and whatever else is given here.
    template <typename Module, typename... Args>
    static Module* getOrCreateModule(Phone* phone, const char* name, Args*... args) {
        return dynamic_cast<Module*>(findOrCreate(
            phone, name,
            [&](PhoneInterface* self) -> PhoneModule* { return new Module(self, args...); }));
    }
    /// False, and nothing done, once the phone has begun to release its modules.
    bool registerInterface(const orv::string& name, PhoneModule* module);
    PhoneModule* getInterfaceByName(const orv::string& name) const;

    /// For a module whose events the application pumps apart from the phone's: `Phone::release`
    /// waits for handlers that are inside a call.
    void addUnpumpedQueue(std::shared_ptr<CallbackFifoHolder> queue) {
        mPump->addUnpumped(std::move(queue));
    }

    /// A module that may outlive its `Release` holds a reference from constructor to destructor.
    void addRef() { ++mRefCount; }
    void releaseRef();

    /// Ends the phone without waiting; a second call does nothing. Worker only.
    void releaseImpl();

    bool isInitialized() const { return mInitialized; }
    /// Its modules are being released: nothing new may begin.
    bool isReleasing() const { return mLife >= Life::Releasing; }

    // ---- For modules: what the application chose.

    SslCipherOptions sslCipherOptions() const;
    /// Reports an error to the application's handlers, and to the log in any case. Worker only.
    void fireError(const orv::string& module, const orv::string& text);

    /// Desktop systems grant everything.
    bool hasPermission(Permission, const orv::string& /*path*/) const { return true; }
    void requestPermissions(int requestCode, const std::vector<Permission>& permissions);

    /// Writes what this build is into the log.
    static void logBuildInfo();

    // ---- Phone

    int initialize(PhoneHandler* handler, const SslCipherOptions& ciphers,
                   bool startNetworkChangePolling) override;
    int initialize(PhoneHandler* handler, bool startNetworkChangePolling) override;
    int initialize(PhoneErrorHandler* handler, bool startNetworkChangePolling) override;
    int setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled) override;
    int setFileLoggingEnabled(const orv::string& id, bool enabled) override;
    int setLogDirectory(const orv::string& directory) override;
    int setLogLevel(LogLevel level) override;
    void setErrorHandler(PhoneErrorHandler* handler) override;
    PhoneErrorHandler* getErrorHandler() override;
    void setAddressTransformer(AddressTransformer* transformer) override;
    AddressTransformer* getAddressTransformer() override;
    const orv::string& getDeviceUuid() override { return mDeviceUuid; }
    int process(int timeout) override;
    void interruptProcess() override;

    void setHandler(PhoneHandler* handler);

    // ---- PhoneInternal

    int initialize(PhoneHandler* handler, const PhoneInitSettings& settings, int reserved) override;
    void log(LogLevel level, const orv::string& text) override;
    int createLocalFileLogger(const orv::string& id, bool enabled) override;
    int reservedOperation(int) override { return 0; }
    int setLocalLogger(void* reserved, bool enabled) override;
    LocalLogger* getLocalLogger() override;
    int setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled) override;
    void runOnSdkThread(void (*function)(void*), void* context) override;
    void runOnSdkThread(void (*function)()) override;
    void runOnSdkThreadSync(void (*function)(void*), void* context) override;
    void runOnAsioThread(void (*function)(void*), void* context) override;
    void setPermissionsHandler(PermissionsHandler* handler) override;
    void onRequestPermissionsResult(int requestCode, std::vector<Permission> permissions,
                                    std::vector<bool> granted) override;
    void setCallbackHook(void (*function)(void*), void* context) override;
    void addHook(void (*function)(void*), void* context) override;
    void addShutdownHook(void (*function)(void*), void* context) override;
    void setStoredText(const orv::string& text) override;
    void getSslErrorOnSdkThread(unsigned long* error) override;

private:
    friend class Phone;
    friend class PhoneInternal;

    /// What a phone runs on.
    struct Threads {
        resip::Reactor* worker;  ///< with a reference for the phone
        std::shared_ptr<AsioHolder> asio;
        bool owned;                       ///< made for this phone
        PhoneInterface* outer = nullptr;  ///< with a reference, for an inner phone
    };
    /// The threads that a phone leaves behind. Whoever gets them waits for their end.
    struct Remains {
        std::vector<resip::Reactor*> reactors;
        std::shared_ptr<AsioHolder> asio;
        std::unique_ptr<PhoneLogging> logging;
        std::shared_ptr<EventPump> pump;  ///< handlers may still be inside a call
        void end();
    };
    /// Alive until released; then the modules finish, then the asynchronous-I/O thread does what it
    /// was given, then the modules are released. The phone ends with the last reference.
    enum class Life { Alive, PreReleasing, DrainingAsio, Releasing };
    struct Hook {
        void (*function)(void*) = nullptr;
        void* context = nullptr;
        void operator()() const { function(context); }
        /// The same for one that is called while the phone ends: whatever it throws, that goes on.
        void callAtEnd() const noexcept;
    };
    /// Writes every error to the log, whether or not the application listens.
    template <typename Handler>
    class ErrorLog final : public EventSyncHandler<Handler> {
        int onError(const orv::string& module, const PhoneErrorEvent& event) override {
            LOG_AT(Err, LogSubsystem::PHONE,
                   "An unhandled error occurred in " << module << ": " << event.errorText);
            return 0;
        }
    };

    PhoneInterface(Threads threads, bool controlsLog);
    ~PhoneInterface() override;

    static PhoneModule* findOrCreate(Phone* phone, const char* name,
                                     const std::function<PhoneModule*(PhoneInterface*)>& make);
    int finishInitialize(bool startNetworkChangePolling);
    template <typename Handler>
    void replaceHandler(std::atomic<Handler*>& current, Handler* next);
    void dispatchPermissionsResult(int requestCode, const std::vector<Permission>& permissions,
                                   const std::vector<bool>& granted);

    void onCallbackQueued() override;
    void onTimer(unsigned short timerId, void*) override;
    void preReleaseModules();
    void checkPreRelease();
    void drainAsio();
    void checkAsio();
    void wakeAfter(std::uint32_t ms);
    void teardown();

    const std::shared_ptr<EventPump> mPump = std::make_shared<EventPump>();
    ModuleRegistry mModules;
    std::shared_ptr<AsioHolder> mAsio;
    const bool mOwnsWorker;
    PhoneInterface* const mOuter;
    resip::Reactor* const mCallbackReactor;
    std::unique_ptr<PhoneLogging> mLogging;

    ErrorLog<PhoneHandler> mDefaultPhoneHandler;
    ErrorLog<PhoneErrorHandler> mDefaultErrorHandler;
    std::atomic<PhoneHandler*> mAppPhoneHandler{nullptr};
    std::atomic<PhoneErrorHandler*> mAppErrorHandler{nullptr};
    PermissionsHandler* mPermissionsHandler = nullptr;
    std::unique_ptr<AddressTransformer> mAddressTransformer;
    orv::string mDeviceUuid;
    orv::string mStoredText;

    mutable std::mutex mCiphersMutex;  ///< the application's thread against the worker
    SslCipherOptions mCiphers;
    resip::Mutex mHookMutex;  ///< held while the hook runs, so that it is out of use once replaced
    Hook mCallbackHook;

    std::atomic<bool> mInitialized{false};
    std::atomic<Life> mLife{Life::Alive};
    std::atomic<int> mRefCount{1};  ///< the phone's own, given back when its modules are released
    std::vector<Hook> mHooks;
    std::vector<Hook> mShutdownHooks;
    resip::DeadlineTimer mShutdownTimer;
    int mShutdownChecks = 0;
    std::shared_ptr<const std::atomic<bool>> mAsioDrained;
    std::optional<std::promise<Remains>> mReleaseWaiter;
};

/// A module's hold on its phone.
class PhoneRef {
public:
    explicit PhoneRef(PhoneInterface* phone) : mPhone(phone) { mPhone->addRef(); }
    ~PhoneRef() { mPhone->releaseRef(); }
    PhoneRef(const PhoneRef&) = delete;
    PhoneRef& operator=(const PhoneRef&) = delete;

private:
    PhoneInterface* const mPhone;
};

}  // namespace Orvane
