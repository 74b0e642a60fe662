/*
 * Checks how message bodies are read and written, by putting text through the content parser and
 * looking at what comes back. received() plays the arrival of a body, and list() turns a multipart
 * body into lines of text for comparison. The last test does the same for message fragments.
 */
#include "sip/message/MultipartContents.h"

#include "sip/message/PlainContents.h"
#include "sip/message/SdpContents.h"
#include "sip/message/SipFragContents.h"

namespace resip {
namespace {

const std::string kSdp = "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nt=0 0\r\n";

std::unique_ptr<Contents> received(const std::string& body, const Mime& type) {
    // Callers pass temporary strings and use the result after these are gone, so hand out a clone
    // rather than what create() made from the view.
    const auto contents = Contents::create({body.data(), body.size()}, type);
    return contents->clone();
}

Mime multipart(std::string_view subtype, std::string_view boundary) {
    Mime type("multipart", subtype);
    type.setParam("boundary", boundary);
    return type;
}

/// type/subtype, Content-ID and length of each part
std::string list(const Contents& body) {
    std::string result;
    for (const auto& part : dynamic_cast<const MultipartContents&>(body).parts()) {
        const Mime& type = part->getType();
        result += std::string(type.type()) + "/" + std::string(type.subtype()) + " " +
                  part->contentId.toString() + " " + std::to_string(part->bodyData().size()) + "\n";
    }
    return result;
}

TEST(MultipartContents, FindsItsParts) {
    struct Case {
        const char* what;
        std::string body;
        const char* parts;
    };
    // In the first case --bb is no boundary line, so it stays in the part: ab, CRLF, --bb, CRLF
    // and cd make 12 bytes. The line end before a boundary belongs to the boundary, so x and two
    // line feeds give a length of 2. Whatever follows --b-- is dropped, and a body cut short keeps
    // what arrived.
    for (const Case& c : std::initializer_list<Case>{
             {"text around the parts, headers over two lines, another boundary that starts alike",
              "preamble --b\r\n--b \t\r\n"
              "content-type: application/pidf+xml;\r\n charset=utf-8\r\nContent-ID : <a@b>\r\n"
              "\r\nab\r\n--bb\r\ncd\r\n--b\r\n\r\nplain\r\n--b--\r\nepilogue\r\n--b\r\n\r\nno part",
              "application/pidf+xml <a@b> 12\ntext/plain  5\n"},
             {"line feeds alone, empty parts, a type that is none",
              "--b\n\n--b\n--b\nContent-Type: garbage\n\nx\n\n--b--",
              "text/plain  0\ntext/plain  0\napplication/octet-stream  2\n"},
             {"cut short", "--b\r\n\r\nhalf a pa", "text/plain  9\n"},
             {"nothing", "no boundary", ""},
         }) {
        for (const char* const subtype : {"mixed", "alternative"}) {
            EXPECT_EQ(list(*received(c.body, multipart(subtype, "b"))), c.parts) << c.what;
        }
    }
}

TEST(MultipartContents, RefusesWhatCannotBeMeant) {
    EXPECT_THROW(list(*received("--b--", Mime("multipart", "mixed"))), ParseException);
    std::string many;
    for (int i = 0; i < 1001; ++i) many += "--b\r\n\r\nx\r\n";
    EXPECT_THROW(list(*received(many, multipart("related", "b"))), ParseException);

    std::string nested;
    // The body with boundary 0 holds a part whose boundary is 1, and so on up to 5. The search for
    // a session description gives up with an exception rather than follow such depth.
    for (int i = 0; i < 5; ++i) {
        nested += "--" + std::to_string(i) +
                  "\r\nContent-Type: multipart/mixed;boundary=" + std::to_string(i + 1) +
                  "\r\n\r\n";
    }
    EXPECT_THROW(SdpContents::find(received(nested, multipart("mixed", "0")).get()),
                 ParseException);
}

TEST(MultipartContents, CarriesASessionDescriptionBesideOtherBodies) {
    MultipartMixedContents body;
    auto location = std::make_unique<PlainContents>("<presence/>", Mime("application", "pidf+xml"));
    location->contentId = "<target@example.org>";
    body.append(std::move(location));
    body.append(std::make_unique<SdpContents>(kSdp));

    const auto arrived = received(body.bodyData(), body.getType());
    EXPECT_EQ(list(*arrived), "application/pidf+xml <target@example.org> 11\napplication/sdp  " +
                                  std::to_string(kSdp.size()) + "\n");
    const SdpContents* sdp = SdpContents::find(arrived.get());
    ASSERT_TRUE(sdp);
    EXPECT_EQ(sdp->bodyData(), kSdp);

    auto& more = dynamic_cast<MultipartMixedContents&>(*arrived);
    // This text is the closing line of the body as first written. Three parts after another round
    // show that it did not end the body early.
    more.append(std::make_unique<PlainContents>("--" + body.getType().param("boundary") + "--"));
    EXPECT_EQ(
        dynamic_cast<MultipartContents&>(*received(more.bodyData(), more.getType())).parts().size(),
        3u);
}

TEST(SipFragContents, HoldsAnyPieceOfAMessage) {
    const Mime type("message", "sipfrag");
    struct Case {
        const char* text;
        int status;
        const char* to;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"SIP/2.0 180 Ringing", 180, ""},
             {"SIP/2.0 486 Busy Here\r\nTo: <sip:bob@b.org>\r\n", 486, "<sip:bob@b.org>"},
             {"To: \"Bob\" <sip:bob@b.org>\r\n", 0, "\"Bob\" <sip:bob@b.org>"},
             {"t : sip:bob@b.org\n\nbody", 0, "sip:bob@b.org"},
             {"INVITE sip:bob@b.org SIP/2.0\r\nTo: sip:bob@b.org\r\n\r\n", 0, "sip:bob@b.org"},
         }) {
        const auto body = received(c.text, type);
        const SipMessage& message = dynamic_cast<const SipFragContents&>(*body).message();
        // Zero stands for a fragment without a status line, be it a request or bare headers.
        EXPECT_EQ(message.isResponse() ? message.header(h_StatusLine).statusCode() : 0, c.status);
        EXPECT_EQ(message.getRawHeader(HeaderType::To), c.to) << c.text;
        EXPECT_EQ(body->bodyData(), c.text);
    }

    SipFragContents progress;
    // Built rather than received, so the text comes from the message: a status line with its line
    // end and no blank line after it.
    progress.message().header(h_StatusLine).setStatusCode(100);
    progress.message().header(h_StatusLine).setReason("Trying");
    EXPECT_EQ(progress.bodyData(), "SIP/2.0 100 Trying\r\n");
}

}  // namespace
}  // namespace resip
