/*
 * Builds a phone, finds or makes its modules, moves work and events between threads, and keeps
 * what the application chose. Each way of creating a phone supplies an asynchronous-I/O thread and
 * a worker with a reference for the phone; the constructor then starts a callback thread, unless
 * an outer phone shares its own. Other threads reach the worker through post, which does not wait,
 * or execute, which does. Events wait in queues that the pump gathers: onCallbackQueued announces
 * them and process delivers them. The initialize functions come after creation and set the handler
 * before they start the network module.
 */
#include "PhoneInterface.h"

#include <orvane/DefaultAddressTransformer.h>

#include <curl/curl.h>
#include <openssl/crypto.h>
#include <openssl/err.h>

#include <stdexcept>

#include "AsioHolder.h"
#include "BuildInfo.h"
#include "LibxmlSharedUsage.h"
#include "SdkPool.h"
#include "phone/logs/PhoneLogging.h"
#include "phone/logs/ProcessLog.h"
#include "phone/network/NetworkChangeManagerInterface.h"
#include "platform/DeviceUuid.h"
#include "reactor/BackgroundManager.h"

namespace Orvane {
namespace {

// Compares the full version numbers, so a runtime that differs in no more than a patch release is
// logged, too. It only reports; requireOpenSsl3 is what refuses a phone.
void logTlsMismatch() {
    if (OpenSSL_version_num() == OPENSSL_VERSION_NUMBER) return;
    LOG_AT(Err, LogSubsystem::PHONE,
           "OpenSSL runtime does not match headers from compilation, "
               << OpenSSL_version_num() << " vs " << OPENSSL_VERSION_NUMBER);
}

/// A program that exports an OpenSSL of its own puts it in the place of ours.
void requireOpenSsl3() {
    // The major version sits in the top four bits: 0x30000020 >> 28 is 3 and passes, while
    // 0x1010100f, which is 1.1.1, gives 1 and throws.
    if (OpenSSL_version_num() >> 28 == OPENSSL_VERSION_MAJOR) return;
    throw std::runtime_error("The program brings another TLS library, and Orvane needs OpenSSL 3");
}

void initializeHttpOnce() {
    // A static local is initialized once, even if phones are built on several threads at the same
    // time. The result is kept, so each later phone logs a failure again.
    static const CURLcode done = curl_global_init(CURL_GLOBAL_ALL);
    if (done != CURLE_OK) LOG_AT(Err, LogSubsystem::PHONE, "libcurl does not start: " << done);
}

resip::Reactor* startedReactor(const char* name) {
    auto* reactor = new resip::Reactor(name);
    // This reference belongs to the phone, which gives it back through Remains::end.
    reactor->addRef();
    reactor->start();
    return reactor;
}

/// More events may follow from what the worker is at, and to wake somebody for each costs more than
/// all the rest.
void wakeAfterThis(resip::Reactor& worker, const std::shared_ptr<EventPump>& pump) {
    // Holds the pump by shared pointer, because the phone may be gone when the posted call runs.
    const auto wake = [pump] { pump->wake(); };
    // Off the worker, or when the worker does not take the post, the wake happens at once;
    // otherwise an event could lie there with nobody told.
    if (!worker.isCurrentThread() || !worker.postQuietly(resip::makeStaticReadCallback(wake))) {
        wake();
    }
}

}  // namespace

// ---- Creation

const orv::string& Phone::getVersion() {
    static const orv::string version = BuildInfo::kVersion;
    return version;
}

int Phone::setStringConverter(orv::string (*)(const orv::string&), orv::string (*)(const char*)) {
    return 0;
}

Phone* Phone::create() {
    // Comes before any thread is started, so that throwing leaves nothing behind that would have
    // to be stopped.
    requireOpenSsl3();
    auto asio = AsioHolder::create();
    asio->start();
    auto* worker = startedReactor("PhoneInterface-Master");
    // Done for a worker that the phone owns. teardown takes it out again by mOwnsWorker, which the
    // `true` in Threads sets.
    BackgroundManager::instance().addReactor(worker);
    auto* phone = new PhoneInterface({worker, std::move(asio), true}, true);
    LOG_AT(Debug, LogSubsystem::PHONE, "Phone::create(): phone-interface: " << phone);
    // The level belongs to the process, not to the phone: creating a default phone silences the
    // log for other phones as well, until somebody sets a level again.
    phone->setLogLevel(LogLevel_None);
    return phone;
}

PhoneInternal* PhoneInternal::create(int threadPoolThreadIdx) {
    if (threadPoolThreadIdx < 0) return nullptr;
    requireOpenSsl3();
    const auto slot = sdkPoolSlot(static_cast<unsigned>(threadPoolThreadIdx));
    // A phone gives back one reference on its worker when it ends, borrowed or not, so a pool
    // worker needs one more for each phone.
    slot.worker->addRef();
    auto* phone = new PhoneInterface({slot.worker, slot.asio, false}, true);
    LOG_AT(Debug, LogSubsystem::PHONE,
           "Phone::create(): phone-interface: " << phone
                                                << " threadPoolThreadIdx: " << threadPoolThreadIdx);
    return phone;
}

PhoneInternal* PhoneInternal::create(PhoneInternal* other) {
    return PhoneInterface::create(other, nullptr);
}

// Shares the worker and the asynchronous-I/O thread, but not the callback thread: without an outer
// phone the constructor starts a new one. Of loggerReactor only its being null or not matters
// here.
PhoneInternal* PhoneInterface::create(PhoneInternal* other, resip::Reactor* loggerReactor) {
    auto* sharing = from(other);
    if (!sharing) return nullptr;
    sharing->getSdkReactor()->addRef();
    auto* phone =
        new PhoneInterface({sharing->getSdkReactor(), sharing->mAsio, false}, !loggerReactor);
    LOG_AT(Debug, LogSubsystem::PHONE,
           "PhoneInterface::create(): phone-internal: " << other << " phone-interface: " << phone
                                                        << " external-logger: " << loggerReactor);
    return phone;
}

// Takes three references, because the end of an inner phone gives back three: teardown the one on
// the outer phone, Remains::end those on the worker and the callback thread.
PhoneInterface* PhoneInterface::createInner(PhoneInterface* outer) {
    outer->addRef();
    outer->getSdkReactor()->addRef();
    outer->mCallbackReactor->addRef();
    auto* inner = new PhoneInterface({outer->getSdkReactor(), outer->mAsio, false, outer}, false);
    // A copy as of now: ciphers set on the outer phone later do not reach the inner one.
    inner->mCiphers = outer->sslCipherOptions();
    return inner;
}

// Members are initialized in the order of their declaration, not of this list. mOuter therefore
// has to stay declared before mCallbackReactor, whose initializer reads it.
PhoneInterface::PhoneInterface(Threads threads, bool controlsLog)
    : EventSource2(threads.worker, std::make_shared<CallbackFifoHolder2>(this), false,
                   LogSubsystem::PHONE),
      mAsio(std::move(threads.asio)),
      mOwnsWorker(threads.owned),
      mOuter(threads.outer),
      mCallbackReactor(mOuter ? mOuter->mCallbackReactor : startedReactor("Orvane_CallbackThread")),
      mLogging(std::make_unique<PhoneLogging>(threads.worker, controlsLog)),
      mAddressTransformer(std::make_unique<DefaultAddressTransformer>()),
      mShutdownTimer(threads.worker) {
    logTlsMismatch();
    initializeHttpOnce();
    LibxmlSharedUsage::addRef();
    // The phone's own queue joins the pump here; those of its modules follow in registerInterface.
    mPump->add(callbackFifo());
    // Posted, so that it runs on each of the threads itself: worker, callback thread and, below,
    // the asynchronous-I/O thread, with the same worker as argument.
    for (resip::Reactor* reactor : {getSdkReactor(), mCallbackReactor}) {
        reactor->post(resip::makeStaticReadCallback(&LogOwner::setForThread, threads.worker));
    }
    mAsio->post(&LogOwner::setForThread, threads.worker);
    addSdkObserver(&mDefaultPhoneHandler);
    addSdkObserver(&mDefaultErrorHandler);
    LOG_AT(Debug, LogSubsystem::PHONE,
           "PhoneInterface::PhoneInterface(): " << this << (mOwnsWorker ? " default" : " reactor"));
    // The first module, and so the last to be released: most others observe it.
    NetworkChangeManager::getInterface(this);
}

int PhoneInterface::initialize(PhoneHandler* handler, const SslCipherOptions& ciphers,
                               bool startNetworkChangePolling) {
    {
        // The lock ends before the other initialize is called. That one waits for the worker,
        // where a module may be inside sslCipherOptions and want this very mutex; holding it would
        // block both.
        std::lock_guard lock(mCiphersMutex);
        mCiphers = ciphers;
    }
    return initialize(handler, startNetworkChangePolling);
}

int PhoneInterface::initialize(PhoneHandler* handler, const PhoneInitSettings& settings, int) {
    return initialize(handler, settings.ciphers, settings.startNetworkChangePolling);
}

int PhoneInterface::initialize(PhoneHandler* handler, bool startNetworkChangePolling) {
    // The handler comes first, so that it is in place for whatever the network module reports once
    // it has started.
    setHandler(handler);
    return finishInitialize(startNetworkChangePolling);
}

int PhoneInterface::initialize(PhoneErrorHandler* handler, bool startNetworkChangePolling) {
    setErrorHandler(handler);
    return finishInitialize(startNetworkChangePolling);
}

int PhoneInterface::finishInitialize(bool startNetworkChangePolling) {
    auto* network =
        dynamic_cast<NetworkChangeManagerInterface*>(NetworkChangeManager::getInterface(this));
    if (network) network->initialize(startNetworkChangePolling);
    DeviceUuid::get(mDeviceUuid);
    // Set last: a thread that sees isInitialized() become true finds the device UUID already
    // fetched.
    mInitialized = true;
    return 0;
}

// ---- Modules

PhoneModule* PhoneInterface::findOrCreate(
    Phone* phone, const char* name, const std::function<PhoneModule*(PhoneInterface*)>& make) {
    auto* self = from(phone);
    if (!self) return nullptr;
    // The usual case costs no trip to the worker, since the registry may be read on any thread.
    PhoneModule* module = self->mModules.find(name);
    if (module) return module;
    const auto findOrMake = [&] {
        // Looks again, now on the worker. If two threads both missed the name above, their calls
        // run here one after the other: the first makes the module and the second finds it.
        module = self->mModules.find(name);
        if (module || self->isReleasing()) return;
        // Owned here until the registry has accepted it. If the registry was closed meanwhile,
        // registerInterface returns false and the new module is destroyed, still on the worker.
        std::unique_ptr<PhoneModule> made(make(self));
        if (self->registerInterface(name, made.get())) module = made.release();
    };
    // A constructor that throws leaves `module` null, so the caller gets null and the log the
    // reason.
    try {
        self->getSdkReactor()->execute(resip::makeStaticReadCallback(findOrMake));
    } catch (const std::exception& error) {
        LOG_AT(Err, LogSubsystem::PHONE, "cannot create module " << name << ": " << error.what());
    }
    return module;
}

bool PhoneInterface::registerInterface(const orv::string& name, PhoneModule* module) {
    // Only a warning: registration goes on from a wrong thread, too.
    if (!getSdkReactor()->isCurrentThread()) {
        LOG_AT(Warning, LogSubsystem::PHONE,
               "PhoneInterface::registerInterface: current thread is not sdk, module "
                   << name << " thread " << std::this_thread::get_id());
    }
    if (!mModules.add(name.c_str(), module)) return false;
    // A module that sends events gets its queue into the phone's pump, so that one process() call
    // serves it as well. A refused module never gets this far.
    if (auto* source = dynamic_cast<EventSourceBase*>(module)) mPump->add(source->callbackFifo());
    return true;
}

PhoneModule* PhoneInterface::getInterfaceByName(const orv::string& name) const {
    return mModules.find(name.c_str());
}

// A null function is nothing to do.

void PhoneInterface::runOnSdkThread(void (*function)(void*), void* context) {
    if (!function) return;
    // Returns before the function has run, so the context has to stay valid until then.
    getSdkReactor()->post(resip::makeStaticReadCallback(function, context));
}

void PhoneInterface::runOnSdkThread(void (*function)()) {
    if (!function) return;
    getSdkReactor()->post(resip::makeStaticReadCallback(function));
}

void PhoneInterface::runOnSdkThreadSync(void (*function)(void*), void* context) {
    if (!function) return;
    // Waits for the function, so the context may live on the caller's stack.
    getSdkReactor()->execute(resip::makeStaticReadCallback(function, context));
}

void PhoneInterface::runOnAsioThread(void (*function)(void*), void* context) {
    if (function && mAsio) mAsio->post(function, context);
}

// OpenSSL keeps its errors per thread, so the worker's can be read only on the worker. Peeking
// leaves the error in the queue for whoever handles it.
void PhoneInterface::getSslErrorOnSdkThread(unsigned long* error) {
    if (!error) return;
    getSdkReactor()->execute(
        resip::makeStaticReadCallback([error] { *error = ERR_peek_last_error(); }));
}

// ---- Handlers and hooks

/// Returns when the former handler is out of use.
template <typename Handler>
void PhoneInterface::replaceHandler(std::atomic<Handler*>& current, Handler* next) {
    // The phone has one registry for each handler type among its bases; the cast picks the one for
    // this type.
    auto& registry = static_cast<EventHandler<Handler, null_handle_t>&>(*this);
    const void* former = nullptr;
    getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        Handler* const replaced = current.exchange(next);
        // Setting the same handler again removes nothing, and `former` stays null.
        if (replaced != next) former = registry.removeAppHandler(replaced);
        registry.addAppHandler(next);
    }));
    // Outside the call above, so that waiting for a handler that is still inside a call is no part
    // of the worker's task.
    registry.retire(former);
}

void PhoneInterface::setHandler(PhoneHandler* handler) {
    replaceHandler(mAppPhoneHandler, handler);
}

void PhoneInterface::setErrorHandler(PhoneErrorHandler* handler) {
    replaceHandler(mAppErrorHandler, handler);
}

PhoneErrorHandler* PhoneInterface::getErrorHandler() {
    // Read once, so that the test and the result agree even if another thread replaces the handler
    // in between. The result is never null.
    PhoneErrorHandler* const handler = mAppErrorHandler;
    return handler ? handler : &mDefaultErrorHandler;
}

void PhoneInterface::fireError(const orv::string& module, const orv::string& text) {
    if (mOuter) mOuter->fireError(module, text);  // that is where the application listens
    const PhoneErrorEvent event{text};
    // Both kinds are told, because the application may have registered either through initialize.
    fireEvent({}, "PhoneHandler::onError", &PhoneHandler::onError, module, event);
    fireEvent({}, "PhoneErrorHandler::onError", &PhoneErrorHandler::onError, module, event);
}

void PhoneInterface::onCallbackQueued() {
    if (mPump->announce()) wakeAfterThis(*getSdkReactor(), mPump);
    // The hook is called for every announcement, also when the pump needed no wake.
    resip::Lock lock(mHookMutex);
    if (const Hook hook = mCallbackHook; hook.function) hook();
}

int PhoneInterface::process(int timeout) {
    const auto pump = mPump;  // the phone may end in a handler
    try {
        return EventPump::process(pump, timeout);
    } catch (...) {
        // Others wait behind the handler that threw, and the application was told of them before.
        if (!pump->isShutDown()) {
            // The destructor shuts the pump down, so the test above keeps `this` from being used
            // after a handler has ended the phone.
            getSdkReactor()->post(resip::makeStaticReadCallback([this] { onCallbackQueued(); }));
        }
        throw;
    }
}

void PhoneInterface::interruptProcess() {
    mPump->interrupt();
    EventSource2::interruptProcess();
}

void PhoneInterface::setCallbackHook(void (*function)(void*), void* context) {
    // Waits for a hook that is running. A null function turns the hook off.
    resip::Lock lock(mHookMutex);
    mCallbackHook = {function, context};
}

void PhoneInterface::addHook(void (*function)(void*), void* context) {
    // These run last in the destructor, after all modules had their Release, in the order in which
    // they were added.
    if (function) mHooks.push_back({function, context});
}

void PhoneInterface::addShutdownHook(void (*function)(void*), void* context) {
    // These run earlier, in releaseImpl: modules can still be found, but none can be added, and
    // none has been released yet.
    if (function) mShutdownHooks.push_back({function, context});
}

// ---- Settings

SslCipherOptions PhoneInterface::sslCipherOptions() const {
    std::lock_guard lock(mCiphersMutex);
    return mCiphers;
}

void PhoneInterface::setAddressTransformer(AddressTransformer* transformer) {
    // On the worker, whose modules use the former one.
    getSdkReactor()->execute(resip::makeStaticReadCallback([&] {
        // reset() with the pointer already held would delete the object and keep its address.
        if (transformer == mAddressTransformer.get()) return;
        // The phone owns what it is given and deletes the former one. Null brings the default
        // back, so getAddressTransformer never returns null.
        mAddressTransformer.reset(transformer ? transformer : new DefaultAddressTransformer);
    }));
}

AddressTransformer* PhoneInterface::getAddressTransformer() {
    return mAddressTransformer.get();
}

void PhoneInterface::setStoredText(const orv::string& text) {
    mStoredText = text;
}

// ---- Permissions

void PhoneInterface::setPermissionsHandler(PermissionsHandler* handler) {
    mPermissionsHandler = handler;
}

void PhoneInterface::requestPermissions(int requestCode, const std::vector<Permission>&) {
    // The handler is read now and called in a later turn, so it has to outlive requests already
    // posted.
    if (!mPermissionsHandler) return;
    // Names are the platform's own, and this one has none.
    getSdkReactor()->post(resip::makeReadCallback(&PermissionsHandler::onPermissionsRequested,
                                                  mPermissionsHandler, requestCode,
                                                  std::vector<orv::string>()));
}

void PhoneInterface::onRequestPermissionsResult(int requestCode,
                                                std::vector<Permission> permissions,
                                                std::vector<bool> granted) {
    getSdkReactor()->post(resip::makeReadCallback(&PhoneInterface::dispatchPermissionsResult, this,
                                                  requestCode, std::move(permissions),
                                                  std::move(granted)));
}

void PhoneInterface::dispatchPermissionsResult(int requestCode,
                                               const std::vector<Permission>& permissions,
                                               const std::vector<bool>& granted) {
    const auto tell = [&](Permission permission) {
        // The list is a copy, so a module may be added while others are told; it hears from the
        // next permission on.
        for (PhoneModule* module : mModules.latestFirst()) {
            auto* const user = dynamic_cast<PermissionUser*>(module);
            if (user) user->onPermissionGranted(requestCode, permission);
        }
    };
    // Stops at the shorter list: with three permissions and two answers, the third counts as not
    // granted.
    for (std::size_t i = 0; i < std::min(permissions.size(), granted.size()); ++i) {
        if (!granted[i]) continue;
        tell(permissions[i]);
        // For {WriteFiles, ReadFiles} with {true, true}, modules hear of ReadFiles twice; with
        // {true, false} they still hear of it once. A PermissionUser has to bear both.
        if (permissions[i] == Permission_WriteFiles) tell(Permission_ReadFiles);
    }
}

// ---- Logging

void PhoneInterface::logBuildInfo() {
    LOG_AT(Info, LogSubsystem::PHONE, "Orvane_build_stamp{" << BuildInfo::kBuildStamp << "}");
    LOG_AT(Info, LogSubsystem::PHONE, "SDK version info: " << BuildInfo::document() << "\n");
    // This text is the version of the headers at compile time; the line below adds the runtime's
    // if it differs.
    LOG_AT(Info, LogSubsystem::PHONE, OPENSSL_VERSION_TEXT);
    logTlsMismatch();
}

int PhoneInterface::setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled) {
    return mLogging->setCallbackLoggingEnabled(logger, enabled);
}
int PhoneInterface::setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled) {
    return mLogging->setCallbackLoggingEnabled(logger, enabled);
}
int PhoneInterface::setFileLoggingEnabled(const orv::string& id, bool enabled) {
    // The phone passes itself along, since the log belongs to the process and the id alone does
    // not name the phone.
    return mLogging->setFileLoggingEnabled(id, enabled, this);
}
int PhoneInterface::setLogDirectory(const orv::string& directory) {
    return mLogging->setLogDirectory(directory);
}
int PhoneInterface::setLogLevel(LogLevel level) {
    return mLogging->setLogLevel(level);
}
void PhoneInterface::log(LogLevel level, const orv::string& text) {
    mLogging->log(level, text);
}
int PhoneInterface::createLocalFileLogger(const orv::string& id, bool enabled) {
    return mLogging->createLocalFileLogger(id, enabled);
}
int PhoneInterface::setLocalLogger(void*, bool enabled) {
    return mLogging->setLocalLogger(enabled);
}
LocalLogger* PhoneInterface::getLocalLogger() {
    return mLogging->getLocalLogger();
}

}  // namespace Orvane
