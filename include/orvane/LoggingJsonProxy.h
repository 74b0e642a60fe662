#pragma once

#include <orvane/PhoneLogger.h>
#include <orvane/String.h>

namespace Orvane {

class Phone;

/// Hears each line of the log of a phone on a server. Called on the own phone's thread, which
/// waits: return soon. The texts are valid until then.
class PhoneLoggerJson {
public:
    virtual bool operator()(LogLevel level, const char* subsystem, const char* appName,
                            const char* file, int line, const char* message,
                            const char* messageWithHeaders) = 0;

protected:
    ~PhoneLoggerJson() = default;
};

/// The log of a phone on a server: see JsonApiClient.
class ORVANE_API LoggingJsonProxy {
public:
    /// Null for a null phone and for one that ends.
    static LoggingJsonProxy* getInterface(Phone* phone);

    virtual int setFileLoggingEnabled(const orv::string& id, bool enabled) = 0;
    /// The logger takes the place of the former one, which is out of use when this returns,
    /// whatever `enabled` says: that is for the server. Null: nobody hears the log any more.
    virtual int setCallbackLoggingEnabled(PhoneLoggerJson* logger, bool enabled) = 0;
    virtual int setLogLevel(LogLevel level) = 0;
    virtual int logLibVersions() = 0;

protected:
    virtual ~LoggingJsonProxy() = default;
};

}  // namespace Orvane
