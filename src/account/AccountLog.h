#pragma once

#include <orvane/SipAccountSettings.h>

#include <iosfwd>

namespace resip {
class MasterProfile;
}

namespace Orvane {
namespace SipAccount {

/// `LOG_AT(Info, ..., InLines(settings))` writes one line for each of them, but no secret.
template <typename Subject>
struct InLines {
    explicit InLines(const Subject& subject) : subject(subject) {}
    const Subject& subject;
};

std::ostream& operator<<(std::ostream& out, const InLines<SipAccountSettings>& settings);
std::ostream& operator<<(std::ostream& out, const InLines<resip::MasterProfile>& profile);

}  // namespace SipAccount
}  // namespace Orvane
