#pragma once

#include <orvane/Phone.h>
#include <orvane/SslCipherOptions.h>

#include <vector>

namespace Orvane {

class LocalLogger;

struct PhoneInitSettings {
    bool startNetworkChangePolling = false;
    SslCipherOptions ciphers;
};

/// What a platform must ask its user for. Desktop systems grant everything.
enum Permission : int {
    Permission_RecordAudio = 1,
    Permission_Camera = 2,
    Permission_ReadFiles = 3,
    Permission_WriteFiles = 4,
};

class ORVANE_API PermissionsHandler {
public:
    virtual ~PermissionsHandler() = default;
    virtual void onPermissionsRequested(int requestCode, std::vector<orv::string> permissions) = 0;
};

/// A phone as a process sees it that runs many of them, or embeds the library in a framework. Every
/// phone is one: `dynamic_cast<PhoneInternal*>(phone)`.
class ORVANE_API PhoneInternal : public Phone {
public:
    using Phone::initialize;
    using Phone::setCallbackLoggingEnabled;

    /// Phones of one slot share a worker thread. Slots up to the highest one asked for exist until
    /// the process ends. Null for a negative slot.
    static PhoneInternal* create(int threadPoolThreadIdx);
    /// A phone that shares the worker thread of `other`. Null when `other` is no phone.
    static PhoneInternal* create(PhoneInternal* other);

    virtual int initialize(PhoneHandler* handler, const PhoneInitSettings& settings,
                           int reserved) = 0;

    /// Writes the application's own text into the log.
    virtual void log(LogLevel level, const orv::string& text) = 0;
    /// Gives this phone a log file of its own until it is released: "logs/<id>.log" in the log
    /// directory. `setLogLevel` says how much goes into it.
    ///
    /// It holds what the phone's threads write, what the application writes through `log` of this
    /// phone, and what threads write that belong to no phone. Phones that share a worker share its
    /// lines. Callback logging is not for such a phone.
    virtual int createLocalFileLogger(const orv::string& id, bool enabled) = 0;
    virtual int reservedOperation(int reserved) = 0;
    /// Keeps this phone from callback logging, without a file.
    virtual int setLocalLogger(void* reserved, bool enabled) = 0;
    virtual LocalLogger* getLocalLogger() = 0;
    /// Beside a PhoneLogger or alone. Another one takes the place of the first; disabling ends both
    /// kinds.
    virtual int setCallbackLoggingEnabled(PhoneLogger2* logger, bool enabled) = 0;

    /// Posts a call to the phone's worker thread.
    virtual void runOnSdkThread(void (*function)(void*), void* context) = 0;
    virtual void runOnSdkThread(void (*function)()) = 0;
    /// The same, and waits until it has run.
    virtual void runOnSdkThreadSync(void (*function)(void*), void* context) = 0;
    /// Posts a call to the phone's asynchronous-I/O thread. It may call no manager: some wait for
    /// that thread, and both would wait for ever.
    virtual void runOnAsioThread(void (*function)(void*), void* context) = 0;

    virtual void setPermissionsHandler(PermissionsHandler* handler) = 0;
    /// The platform's answer to a request: `granted` holds one value for each permission.
    virtual void onRequestPermissionsResult(int requestCode, std::vector<Permission> permissions,
                                            std::vector<bool> granted) = 0;

    /// Called on the worker whenever an event waits for `process`: wake the thread that calls that.
    /// Null removes the hook.
    virtual void setCallbackHook(void (*function)(void*), void* context) = 0;
    /// Called when the phone is destroyed.
    virtual void addHook(void (*function)(void*), void* context) = 0;
    /// Called on the worker when the phone begins to release its modules. Those still do what they
    /// are asked for here.
    virtual void addShutdownHook(void (*function)(void*), void* context) = 0;
    virtual void setStoredText(const orv::string& text) = 0;
    /// The latest entry of the worker's TLS error queue; it stays there.
    virtual void getSslErrorOnSdkThread(unsigned long* error) = 0;

    ~PhoneInternal() override = default;
};

}  // namespace Orvane
