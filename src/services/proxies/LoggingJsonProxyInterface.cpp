#include <orvane/LoggingJsonProxy.h>

#include "base/json/ReadMember.h"
#include "phone/PhoneInterface.h"
#include "services/remote/JsonProxyModule.h"

namespace Orvane {
namespace {

struct LogRecord {
    LogLevel level{};
    std::string subsystem;
    std::string appName;
    std::string file;
    int line = 0;
    std::string message;
    std::string messageWithHeaders;
};
RECORD(LogRecord) {
    FIELDS(level, subsystem, appName, file, line, message, messageWithHeaders);
}

/// The log of another phone.
class LoggingJsonProxyInterface final : public LoggingJsonProxy, public JsonApi::JsonProxyModule {
public:
    explicit LoggingJsonProxyInterface(PhoneInterface* phone)
        : JsonProxyModule(phone, "LoggingJsonApi") {
        on("log", [this](const rapidjson::Value& function) {
            LogRecord record;
            Json::Read(function, record);
            if (mLogger) {
                (*mLogger)(record.level, record.subsystem.c_str(), record.appName.c_str(),
                           record.file.c_str(), record.line, record.message.c_str(),
                           record.messageWithHeaders.c_str());
            }
        });
    }

    int setFileLoggingEnabled(const orv::string& id, bool enabled) override {
        return REQUEST(id, enabled);
    }
    int setCallbackLoggingEnabled(PhoneLoggerJson* logger, bool enabled) override {
        phone()->getSdkReactor()->execute(resip::makeStaticReadCallback([&] { mLogger = logger; }));
        return REQUEST(enabled);
    }
    int setLogLevel(LogLevel level) override { return REQUEST(level); }
    int logLibVersions() override { return REQUEST(); }

private:
    PhoneLoggerJson* mLogger = nullptr;
};

}  // namespace

LoggingJsonProxy* LoggingJsonProxy::getInterface(Phone* phone) {
    return PhoneInterface::getOrCreateModule<LoggingJsonProxyInterface>(phone, "LoggingJsonProxy");
}

}  // namespace Orvane
