#pragma once

#include <orvane/Export.h>
#include <orvane/PhoneLogger.h>
#include <orvane/Result.h>
#include <orvane/String.h>

#ifndef __cpp_rtti
#error "Orvane asks handlers for their types: compile without -fno-rtti"
#endif

namespace Orvane {

class AddressTransformer;
class SslCipherOptions;

/// What went wrong in a module.
struct PhoneErrorEvent {
    orv::string errorText;
};

/// Hears of errors that concern no single account, call or other object.
class ORVANE_API PhoneHandler {
public:
    virtual int onError(const orv::string& module, const PhoneErrorEvent& event) = 0;
    virtual ~PhoneHandler() = default;
};

/// The same for those who set it later, with Phone::setErrorHandler. It can stand beside the other.
class ORVANE_API PhoneErrorHandler {
public:
    virtual int onError(const orv::string& module, const PhoneErrorEvent& event) = 0;
    virtual ~PhoneErrorHandler() = default;
};

/// The root of the library. Every manager is found through a phone, by its own
/// `getInterface(Phone*)`, and all of a phone's work happens on one thread of its own.
///
/// Handlers are called from `process`, on the thread that calls it. They are not owned: each stays
/// alive until null has removed it, or the phone has been released. Another one takes its place
/// only a moment after `setHandler` has returned: remove the former with null before you delete it.
/// If several threads call `process`, two handlers must not remove each other while both are being
/// called: each waits for the other.
///
/// Phones do not come along to a child made by `fork`. Once there has been one, a child can have
/// none of its own: it calls `exec` or `_exit`. Create none while `dlopen` makes static objects.
class ORVANE_API Phone {
public:
    /// Timeouts of `process`, here and at every manager.
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;

    /// What `process` returns once the phone ends.
    static constexpr int kPhoneDisabled = -1;

    /// Throws a std::exception when the system gives no more threads or descriptors, and where the
    /// program brings another TLS library than OpenSSL 3.
    static Phone* create();
    /// Ends the phone with all its managers, and returns when their threads have ended too. That
    /// takes half a second, or up to 6.5 until servers have heard the goodbye and the last
    /// messages. Who calls `exit` without it stays registered, and in his calls. Not from a handler
    /// that is called on the phone's own thread. End your own threads first that call `process` or
    /// wait for events of a queue: `interruptProcess` and `deleteEventQueue` wake them.
    static void release(Phone* phone);
    static const orv::string& getVersion();

    /// Once, right after `create`. `startNetworkChangePolling` watches the machine's addresses from
    /// the start, as a phone does anyway that finds no network; otherwise the first
    /// NetworkChangeHandler does.
    virtual int initialize(PhoneHandler* handler, const SslCipherOptions& ciphers,
                           bool startNetworkChangePolling) = 0;
    virtual int initialize(PhoneHandler* handler, bool startNetworkChangePolling) = 0;
    virtual int initialize(PhoneErrorHandler* handler, bool startNetworkChangePolling) = 0;

    /// Kept for applications that call it; texts are UTF-8 and need no conversion.
    virtual int setStringConverter(orv::string (*fromLibrary)(const orv::string&),
                                   orv::string (*toLibrary)(const char*));

    // ---- Logging. The log is one for the whole process, with one output, and the last phone to
    // change it decides; `create` silences it. Each call returns 0, or kFailed when it changed
    // nothing.

    /// Hands every line of the log to `logger`, on a thread of its own, and raises the level to
    /// LogLevel_Max. Refused when no line would arrive: while another logger is set, or when the
    /// log has gone elsewhere since; disable first.
    ///
    /// Disabling, through any logger, drops the lines that still wait and returns when the logger
    /// is out of use. Only when called by the logger itself does it not wait for that.
    virtual int setCallbackLoggingEnabled(PhoneLogger* logger, bool enabled) = 0;
    /// Writes the log to a file named for `id`, in the log directory, and sets the level to
    /// LogLevel_Debug. A file that another phone began is continued.
    virtual int setFileLoggingEnabled(const orv::string& id, bool enabled) = 0;
    /// Creates the folder. The text is a prefix of file names: end it with "/" to have the files
    /// inside.
    virtual int setLogDirectory(const orv::string& directory) = 0;
    virtual int setLogLevel(LogLevel level) = 0;

    // ----

    virtual void setErrorHandler(PhoneErrorHandler* handler) = 0;
    virtual PhoneErrorHandler* getErrorHandler() = 0;

    /// Turns addresses as people type them into URIs. The phone owns it; null brings back the
    /// default.
    virtual void setAddressTransformer(AddressTransformer* transformer) = 0;
    virtual AddressTransformer* getAddressTransformer() = 0;

    /// Names this machine; the same at every start. Empty before `initialize`.
    virtual const orv::string& getDeviceUuid() = 0;

    /// Runs the handlers of every event that is waiting. When none is, waits for the first:
    /// `timeout` milliseconds, without limit or not at all. Returns 0, or kPhoneDisabled once the
    /// phone ends. An application with an event loop of its own learns from
    /// PhoneInternal::setCallbackHook when to call.
    ///
    /// Some managers have a queue and a `process` of their own, which alone runs their events:
    ///
    /// | `process` of | runs the events of |
    /// |---|---|
    /// | Phone | the phone, its network, SIP, XMPP, peer connections, recordings |
    /// | MediaManager | Audio and Video |
    /// | DovrinAccountManager | itself and DovrinConferenceManager |
    /// | AnalyticsManager, BluetoothManager, CloudConnectorManager | itself |
    /// | ConferenceConnectorManager, LdapManager, MessageStoreManager | itself |
    /// | NotificationService, PcapManager | itself |
    /// | RemoteSyncManager, WebSocketServerManager | itself |
    /// | JsonApiClient, and managers whose names end in "JsonProxy" | see JsonApiClient |
    ///
    /// For an event loop MediaManagerInternal has a hook like the phone's. Where there is none, a
    /// timer calls `process` without waiting, or a thread of the application's waits in it.
    virtual int process(int timeout) = 0;
    /// Lets a waiting `process` return. When none waits, the next one will not.
    virtual void interruptProcess() = 0;

protected:
    virtual ~Phone() = default;
};

}  // namespace Orvane
