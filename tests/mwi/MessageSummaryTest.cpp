/*
 * Checks the parser for message summaries against a table of texts. Each result, or the parser's
 * exception, is folded into one short string, so a case is just a text and what it should read as.
 */
#include "mwi/MessageSummary.h"

#include <gtest/gtest.h>

#include "base/BaseException.h"

namespace Orvane::SipMessageWaitingIndication {
namespace {

/// "+" when messages wait, then type:new/old(urgent new/urgent old) of each item.
std::string read(std::string_view text) {
    try {
        // Two items read as "+ 0:4/8(1/2) 1:1/0(0/0)": urgent counts that the text leaves out
        // appear as 0.
        const IncomingMWIStatusEvent event = parseMessageSummary(text);
        std::string all = event.hasMessages ? "+" : "-";
        for (const MessageWaitingItem& item : event.messages) {
            all += " " + std::to_string(item.type) + ":" + std::to_string(item.newMessageCount) +
                   "/" + std::to_string(item.oldMessageCount) + "(" +
                   std::to_string(item.newUrgentMessageCount) + "/" +
                   std::to_string(item.oldUrgentMessageCount) + ")";
        }
        return all;
    } catch (const resip::ParseException&) {
        return "malformed";
    }
}

TEST(MessageSummaryTest, ReadsWhatServersWrite) {
    // "Messages-Waiting" has to be spelled exactly so, while "voice-message" passes in small
    // letters. What follows the empty line is not read. A last item without its line end passes
    // when it has urgent counts, as 5/6(7/8), and fails without them, as 1/0. A bare line feed, an
    // unknown item name and 4294967296, one more than 32 bits hold, are malformed.
    const struct {
        const char* text;
        const char* expected;
    } cases[] = {
        {"Messages-Waiting: yes", "+"},
        {"Messages-Waiting : No\r\n", "-"},
        {"Messages-Waiting: yes\r\n"
         "Message-Account: sip:alice@vmail.example.com\r\n"
         "Voice-Message: 4/8 (1/2)\r\n"
         "Fax-Message: 1/0\r\n\r\n"
         "To: <alice@atlanta.example.com>\r\n",
         "+ 0:4/8(1/2) 1:1/0(0/0)"},
        // In the order of the types, not of the text; the last line may lack its end.
        {"Messages-Waiting: yes\r\nText-Message:+1 / 2\r\nnone:0/3\r\nvoice-message: 5/6(7/8)",
         "+ 0:5/6(7/8) 4:1/2(0/0) 5:0/3(0/0)"},
        {"", "malformed"},
        {"messages-waiting: yes\r\n", "malformed"},
        {"Messages-Waiting: maybe\r\n", "malformed"},
        {"Messages-Waiting: yes\r\nMessage-Account: alice\r\n", "malformed"},
        {"Messages-Waiting: yes\r\nVoice-Message: -1/0\r\n", "malformed"},
        {"Messages-Waiting: yes\r\nVoice-Message: 4294967296/0\r\n", "malformed"},
        {"Messages-Waiting: yes\r\nVoice-Message: 1/0\n", "malformed"},
        {"Messages-Waiting: yes\r\nVoice-Message: 1/0", "malformed"},
        {"Messages-Waiting: yes\r\nVoice-Message: 1/0\r\nvoice-x: 1/0\r\n", "malformed"},
        {"Messages-Waiting: yes\r\nSmoke-Signal: 1/0\r\n", "malformed"},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.text), c.expected) << c.text;
}

}  // namespace
}  // namespace Orvane::SipMessageWaitingIndication
