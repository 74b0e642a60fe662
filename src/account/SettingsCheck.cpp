#include "SettingsCheck.h"

#include "AccountRecords.h"
#include "sip/message/Characters.h"

namespace Orvane {
namespace SipAccount {
namespace {

/// A header has place for more, but several settings may share it, and a server has less.
constexpr std::size_t kLongest = 16'000;

/// What keeps a setting out of a SIP message; "" when nothing does.
template <typename Value>
resip::Data objectionTo(const Value& value) {
    if constexpr (std::is_same_v<Value, orv::string>) {
        const auto isBreak = [](char c) { return resip::kLineBreaks.contains(c); };
        if (std::any_of(value.begin(), value.end(), isBreak)) return "has a line break";
        if (value.size() > kLongest) return "is longer than " + resip::Data(kLongest) + " bytes";
    } else if constexpr (std::is_same_v<Value, SipParameterType>) {
        const bool isNamed = !value.name.empty();  // others are left out
        if (isNamed && !resip::consistsOf(resip::kToken, value.name.view())) {
            return "has a parameter that cannot be called \"" + resip::Data(value.name.view()) +
                   "\"";
        }
        return objectionTo(value.value);
    } else if constexpr (requires { value.begin(); }) {
        for (const auto& element : value) {
            if (resip::Data objection = objectionTo(element); !objection.empty()) return objection;
        }
    }
    return {};
}

}  // namespace

void requireWritable(const SipAccountSettings& settings) {
    forEachField(settings, [](const char* name, const auto& value, unsigned traits) {
        if (traits & kSecret) return;  // passwords and certificates never stand in a message
        const resip::Data objection = objectionTo(value);
        if (!objection.empty()) throw resip::ParseException(resip::Data(name) + " " + objection);
    });
}

}  // namespace SipAccount
}  // namespace Orvane
