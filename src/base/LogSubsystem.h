#pragma once

#include "Log.h"

namespace Orvane {

/// The subsystems under which the library's modules log. Each name is padded to one width, so the
/// columns of a log file line up.
class LogSubsystem : public resip::Subsystem {
public:
    static const LogSubsystem PHONE;
    // (the full list follows)

private:
    explicit constexpr LogSubsystem(std::string_view name) : Subsystem(name) {}
};

inline constexpr LogSubsystem LogSubsystem::PHONE{"            PHONE"};

}  // namespace Orvane
