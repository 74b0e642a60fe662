#include "SettingsCheck.h"

#include "AccountRecords.h"
#include "sip/message/Characters.h"

namespace Orvane {
namespace SipAccount {
namespace {

template <typename Value>
bool isWritable(const Value& value) {
    if constexpr (std::is_same_v<Value, orv::string>) {
        return std::none_of(value.begin(), value.end(),
                            [](char c) { return resip::kLineBreaks.contains(c); });
    } else if constexpr (std::is_same_v<Value, SipParameterType>) {
        const bool isNamed = !value.name.empty();  // others are left out
        return isWritable(value.value) &&
               (!isNamed || resip::consistsOf(resip::kToken, value.name.view()));
    } else if constexpr (requires { value.begin(); }) {
        return std::all_of(value.begin(), value.end(),
                           [](const auto& element) { return isWritable(element); });
    } else {
        return true;
    }
}

}  // namespace

void requireWritable(const SipAccountSettings& settings) {
    forEachField(settings, [](const char* name, const auto& value, unsigned traits) {
        if (traits & kSecret) return;  // passwords and certificates never stand in a message
        if (!isWritable(value)) {
            throw resip::ParseException(resip::Data(name) + " holds what no SIP message can carry");
        }
    });
}

}  // namespace SipAccount
}  // namespace Orvane
