/*
 * Turns the text of a message summary into an event in one forward pass over a parse buffer. The
 * yes-or-no line comes first, then an account line if there is one, then a line for each class
 * until the text ends or an empty line comes. Items wait in an array indexed by class, so the
 * event lists them in the order of the enum, whatever the order of the lines was. A text that
 * fails a check throws, so the caller gets a whole event or none.
 */
#include "MessageSummary.h"

#include <array>
#include <optional>

#include "base/ParseBuffer.h"
#include "sip/message/Uri.h"

namespace Orvane {
namespace SipMessageWaitingIndication {
namespace {

using resip::ParseBuffer;
using resip::ParseException;

/// In the order in which they are told.
enum Class { kVoice, kVideo, kFax, kPager, kMultimedia, kText, kVoicemail, kOther, kClasses };

// Video, voicemail and other messages have no case here and come out as
// MessageWaitingItemType_None, so several items of one event can share that type.
MessageWaitingItemType typeOf(int messageClass) {
    switch (messageClass) {
        case kVoice:
            return MessageWaitingItemType_Voice;
        case kFax:
            return MessageWaitingItemType_Fax;
        case kPager:
            return MessageWaitingItemType_Pager;
        case kMultimedia:
            return MessageWaitingItemType_Multimedia;
        case kText:
            return MessageWaitingItemType_Text;
        default:
            return MessageWaitingItemType_None;
    }
}

/// Servers write these names in many ways; their beginning tells enough.
Class classOf(std::string_view name) {
    // The bit 0x20 turns an ASCII capital into its small letter: 'V' is 0x56 and becomes 0x76,
    // 'v'. An empty name gives 0, which matches no case and ends in the exception.
    switch (name.empty() ? 0 : name.front() | 0x20) {
        case 'v':
            name.remove_prefix(1);
            if (name.starts_with("oice-")) return kVoice;
            if (name.starts_with("oicemail")) return kVoicemail;
            if (name.starts_with('i') || name.starts_with('I')) return kVideo;
            break;
        case 'f':
            return kFax;
        case 'p':
            return kPager;
        case 'm':
            return kMultimedia;
        case 't':
            return kText;
        case 'n':
            return kOther;
        default:
            break;
    }
    throw ParseException("unknown class of messages");
}

// The character that ends the name stays in the buffer, where skipMark() expects the colon.
std::string_view readName(ParseBuffer& in) {
    return in.skipToAny(" \t\r\n:");
}

void skipMark(ParseBuffer& in, char mark) {
    in.skipBlanks();
    in.skipOne(mark);
    in.skipBlanks();
}

void skipLineEnd(ParseBuffer& in) {
    in.skipOne('\r');
    in.skipOne('\n');
}

// Reads a pair such as "2/8" as 2 new and 8 old. Each number may have a plus sign before it.
void readCounts(ParseBuffer& in, std::uint64_t& newCount, std::uint64_t& oldCount) {
    in.skipIf('+');
    newCount = static_cast<std::uint64_t>(in.readInt());
    skipMark(in, '/');
    in.skipIf('+');
    oldCount = static_cast<std::uint64_t>(in.readInt());
}

/// The rest of a line, after the name.
MessageWaitingItem readItem(ParseBuffer& in, Class messageClass) {
    MessageWaitingItem item;
    item.type = typeOf(messageClass);
    skipMark(in, ':');
    readCounts(in, item.newMessageCount, item.oldMessageCount);
    // Takes spaces and tabs only, so that the line end is still there for skipLineEnd().
    in.skipWhile(" \t");
    // The pair in brackets counts the urgent messages: "2/8 (0/2)" has 0 new and 2 old ones.
    if (in.skipIf('(')) {
        in.skipBlanks();
        readCounts(in, item.newUrgentMessageCount, item.oldUrgentMessageCount);
        in.skipBlanks();
        in.skipOne(')');
        in.skipWhile(" \t");
        // A text may stop right after the bracket; there is no line end to skip then.
        if (in.eof()) return item;
    }
    skipLineEnd(in);
    return item;
}

void skipAccount(ParseBuffer& in) {
    // Reads ahead on a copy. If the name is another one, the buffer has not moved, and the same
    // line is read again as a class of messages.
    ParseBuffer ahead = in;
    if (!resip::equalsNoCase(readName(ahead), "Message-Account")) return;
    skipMark(ahead, ':');
    const std::string_view uri = ahead.skipToAny(" \t\r\n");
    if (resip::Uri(uri).host().empty()) throw ParseException("no account");
    skipLineEnd(ahead);
    in = ahead;
}

}  // namespace

IncomingMWIStatusEvent parseMessageSummary(std::string_view text) {
    IncomingMWIStatusEvent event;
    ParseBuffer in(text);
    if (in.skip(std::string_view("Messages-Waiting").size()) != "Messages-Waiting") {
        throw ParseException("no message summary");
    }
    skipMark(in, ':');
    const std::string_view answer = in.skipToAny(" \t\r\n");
    event.hasMessages = resip::equalsNoCase(answer, "yes");
    if (!event.hasMessages && !resip::equalsNoCase(answer, "no")) {
        throw ParseException("neither yes nor no");
    }
    in.skipBlanks();
    skipAccount(in);

    std::array<std::optional<MessageWaitingItem>, kClasses> items;
    while (!in.eof() && !in.at('\r')) {
        const Class messageClass = classOf(readName(in));
        // The class decides, not the spelling: "Fax-Message" and "fax" are both kFax and may not
        // stand in one summary.
        if (items[messageClass]) throw ParseException("counted twice");
        items[messageClass] = readItem(in, messageClass);
    }
    // What may follow an empty line describes single messages.
    for (const auto& item : items) {
        if (item) event.messages.push_back(*item);
    }
    return event;
}

}  // namespace SipMessageWaitingIndication
}  // namespace Orvane
