/*
 * Cuts the input into frames twice, as one piece and in small ones, and aborts if the results
 * differ. framesOf collects the frames, compareSplits sets the two lists side by side, and
 * compareBody parses a message to see that its body ends where the framer cut. Both TooLarge
 * settings are tried.
 */
#include "sip/transport/StreamFramer.h"

#include <cstdlib>
#include <vector>

#include "sip/message/SipMessage.h"

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

/// All but the keep-alives: whether an empty line is half of two depends on when it comes.
std::vector<StreamFramer::Frame> framesOf(std::string_view stream, std::size_t step,
                                          StreamFramer::TooLarge tooLarge) {
    std::vector<StreamFramer::Frame> frames;
    StreamFramer framer(tooLarge);
    for (std::size_t at = 0; at < stream.size(); at += step) {
        framer.add(stream.substr(at, step));
        while (auto frame = framer.next()) {
            const auto kind = frame->kind;
            if (kind == StreamFramer::Kind::Ping || kind == StreamFramer::Kind::Pong) continue;
            frames.push_back(std::move(*frame));
            // The first frame of another kind ends the list and is itself in it, so only the last
            // can be other than a message.
            if (kind != StreamFramer::Kind::Message) return frames;
        }
    }
    return frames;
}

/// Who reads the message later has to see the same body.
void compareBody(const std::string& bytes) try {
    const auto message = SipMessage::fromWire(bytes);
    const std::string_view body = message->rawBody();
    require(bytes.ends_with(body));
    // With 100 bytes and a body of 20, headers is the first 80, which must end in an empty line.
    const auto headers = std::string_view(bytes).substr(0, bytes.size() - body.size());
    require(headers.ends_with("\n\r\n") || headers.ends_with("\n\n"));
} catch (const ParseException&) {
}

void compareSplits(std::string_view stream, StreamFramer::TooLarge tooLarge) {
    // One step past the size takes all at once. The other step is 1 to 7: a stream of 20 bytes
    // comes as 7, 7 and 6.
    const auto whole = framesOf(stream, stream.size() + 1, tooLarge);
    const auto pieces = framesOf(stream, 1 + stream.size() % 7, tooLarge);
    require(whole.size() == pieces.size());
    for (std::size_t i = 0; i < whole.size(); ++i) {
        require(whole[i].kind == pieces[i].kind);
        // Of a broken frame only the kind has to agree, not the bytes.
        if (whole[i].kind == StreamFramer::Kind::Broken) break;
        require(whole[i].bytes == pieces[i].bytes);
        if (whole[i].kind == StreamFramer::Kind::Message) compareBody(whole[i].bytes);
    }
}

}  // namespace

/// However the bytes are split, the same messages come out.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view stream(reinterpret_cast<const char*>(data), size);
    compareSplits(stream, StreamFramer::TooLarge::EndsTheStream);
    compareSplits(stream, StreamFramer::TooLarge::IsReadOver);
    return 0;
}
