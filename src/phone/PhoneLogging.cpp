/*
 * Sets the process's log level and declines everything else: callback, file and local logging
 * report failure, lines given to log() are dropped, and there is no logger thread to wait for.
 */
#include "PhoneLogging.h"

#include "base/LogSubsystem.h"

namespace Orvane {
namespace {

// As an int this is -2147483647, so failure is negative and success is 0.
constexpr int kFailed = static_cast<int>(0x80000001);

}  // namespace

PhoneLogging::PhoneLogging(resip::Reactor*) {}
PhoneLogging::~PhoneLogging() = default;

resip::Reactor* PhoneLogging::shutDown() { return nullptr; }
int PhoneLogging::setCallbackLoggingEnabled(PhoneLogger*, bool) { return kFailed; }
int PhoneLogging::setCallbackLoggingEnabled(PhoneLogger2*, bool) { return kFailed; }
int PhoneLogging::setFileLoggingEnabled(const orv::string&, bool, const void*) { return kFailed; }
int PhoneLogging::setLogDirectory(const orv::string&) { return kFailed; }

int PhoneLogging::setLogLevel(LogLevel level) {
    static constexpr resip::Log::Level kLevels[] = {resip::Log::None,    resip::Log::Err,
                                                    resip::Log::Warning, resip::Log::Info,
                                                    resip::Log::Debug,   resip::Log::Stack};
    // Has to come before the lookup, because the level is the index into kLevels. The table must
    // therefore keep the order of LogLevel, from LogLevel_None to LogLevel_Max.
    if (level < LogLevel_None || level > LogLevel_Max) return kFailed;
    resip::Log::setLevel(kLevels[level]);
    return 0;
}

void PhoneLogging::log(LogLevel, const orv::string&) {}
int PhoneLogging::createLocalFileLogger(const orv::string&, bool) { return kFailed; }
int PhoneLogging::setLocalLogger(bool) { return kFailed; }
LocalLogger* PhoneLogging::getLocalLogger() { return nullptr; }

}  // namespace Orvane
