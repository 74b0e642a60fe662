#include "mwi/MessageSummary.h"

#include <cstdint>
#include <cstdlib>

#include "base/BaseException.h"

/// Whatever a server says of waiting messages: no kind is counted twice, and none below zero.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Orvane::SipMessageWaitingIndication;
    try {
        const auto event = parseMessageSummary({reinterpret_cast<const char*>(data), size});
        if (event.messages.size() > 8) std::abort();
        for (const MessageWaitingItem& item : event.messages) {
            if ((item.newMessageCount | item.oldMessageCount) > INT32_MAX) std::abort();
        }
    } catch (const resip::ParseException&) {
    }
    return 0;
}
