#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "base/LogSubsystem.h"
#include "xmpp/stream/Element.h"
#include "xmpp/stream/Namespaces.h"
#include "xmpp/stream/XmppDateTime.h"

// What messages to one person and to a room have in common.
namespace Orvane::Xmpp {

inline constexpr const char* kChatStates = "http://jabber.org/protocol/chatstates";
inline constexpr const char* kXhtmlIm = "http://jabber.org/protocol/xhtml-im";
inline constexpr const char* kDelay = "urn:xmpp:delay";

/// Gives an event the time at which its message was sent; now, when that is not known.
template <typename Event>
void stampEvent(Event& event, const std::optional<XmppDateTime>& sent) {
    using namespace std::chrono;
    event.isDelayedDelivery = sent && (sent->seconds || sent->milliseconds);
    if (event.isDelayedDelivery) {
        event.timestamp = static_cast<std::uint64_t>(sent->seconds);
        event.millisecond = sent->milliseconds;
    } else {
        const auto now =
            duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
        event.timestamp = static_cast<std::uint64_t>(now / 1000);
        event.millisecond = static_cast<unsigned short>(now % 1000);
    }
}

/// The id that a message's `child` names. Without one it says nothing, and the log says so.
const std::string& idIn(const Element& child, const char* kind, const LogSubsystem& log);

/// The inside of a message's XHTML body; "" without one.
std::string readHtml(const Element& message);
/// None when it is not well-formed.
std::optional<Element> writeHtml(std::string html);

/// XEP-0444. `target` is the id of the message that it is about.
Element reactionsTo(const std::string& target, const std::vector<std::string>& reactions);
/// XEP-0424
Element retractionOf(const std::string& target);
/// Has the server keep a message without text for somebody who is away (XEP-0334).
Element storeOffline();

}  // namespace Orvane::Xmpp
