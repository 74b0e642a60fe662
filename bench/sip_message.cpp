// Reading and writing a SIP message, beside libosip2 with the same bytes.

#include <benchmark/benchmark.h>
#include <osipparser2/osip_message.h>
#include <osipparser2/osip_parser.h>

#include "sip/message/SipMessage.h"

namespace {

// Compares the cost of parsing one INVITE, and of parsing it, adding a header and writing it out
// again, between SipMessage and libosip2. Both readers start from these same bytes, and both pairs
// of benchmarks build on them, so the forwarding figures include the parsing. Messages are also
// freed inside the timed loops, on either side.
const std::string kInvite =
    "INVITE sip:+12025550123@proxy.example.com;user=phone SIP/2.0\r\n"
    "Via: SIP/2.0/TLS 192.0.2.17:5061;branch=z9hG4bK-d8754z-3c1d7a2f5b6e4a10-1---d8754z-;rport\r\n"
    "Via: SIP/2.0/UDP 198.51.100.4:5060;branch=z9hG4bK87asdks7;received=198.51.100.4\r\n"
    "Max-Forwards: 69\r\n"
    "Record-Route: <sip:edge1.example.com;lr;transport=tls>\r\n"
    "Contact: \"Alice Example\" <sip:alice@192.0.2.17:5061;transport=tls;ob>;+sip.instance="
    "\"<urn:uuid:f81d4fae-7dec-11d0-a765-00a0c91e6bf6>\"\r\n"
    "To: <sip:+12025550123@proxy.example.com;user=phone>\r\n"
    "From: \"Alice Example\" <sip:alice@example.com>;tag=9fxced76sl\r\n"
    "Call-ID: ODk3NjA4NWFkOWE0ZjYwNzM3YWQzMmYyNjU4OGQ5YjA@192.0.2.17\r\n"
    "CSeq: 2 INVITE\r\n"
    "Session-Expires: 1800;refresher=uac\r\n"
    "Min-SE: 90\r\n"
    "Allow: INVITE, ACK, CANCEL, OPTIONS, BYE, REFER, NOTIFY, MESSAGE, SUBSCRIBE, INFO, UPDATE\r\n"
    "Supported: timer, replaces, outbound, 100rel\r\n"
    "User-Agent: Example Phone 4.2.1\r\n"
    "P-Preferred-Identity: <sip:alice@example.com>\r\n"
    "Content-Type: application/sdp\r\n"
    "Content-Length: 311\r\n"
    "\r\n"
    "v=0\r\n"
    "o=- 3724394400 3724394405 IN IP4 192.0.2.17\r\n"
    "s=-\r\n"
    "c=IN IP4 192.0.2.17\r\n"
    "t=0 0\r\n"
    "m=audio 49170 RTP/SAVP 111 9 0 8 101\r\n"
    "a=rtpmap:111 opus/48000/2\r\n"
    "a=fmtp:111 useinbandfec=1\r\n"
    "a=rtpmap:101 telephone-event/8000\r\n"
    "a=fmtp:101 0-16\r\n"
    "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:WVNfX19zZW1jdGwgKCkgewkyMjA7fQp9CnVubGVz\r\n"
    "a=sendrecv\r\n";

// Asks for the headers that handling a call would need, so that parsing done only on demand is
// counted too. DoNotOptimize keeps the compiler from dropping reads whose results nobody uses, and
// the const reference ensures that reading cannot add a header.
std::unique_ptr<resip::SipMessage> readInvite() {
    auto message = resip::SipMessage::fromWire(kInvite);
    const resip::SipMessage& m = *message;
    benchmark::DoNotOptimize(m.header(resip::h_From).uri().user());
    benchmark::DoNotOptimize(m.header(resip::h_To).uri().host());
    benchmark::DoNotOptimize(m.header(resip::h_CallID).value());
    benchmark::DoNotOptimize(m.header(resip::h_CSeq).sequence());
    benchmark::DoNotOptimize(m.header(resip::h_Vias).front().branch());
    benchmark::DoNotOptimize(m.header(resip::h_Contacts).front().uri().host());
    return message;
}

// The caller owns the message and frees it with osip_message_free(). The contact belongs to the
// message and must not be freed separately.
osip_message_t* readWithOsip() {
    osip_message_t* message = nullptr;
    osip_message_init(&message);
    osip_message_parse(message, kInvite.data(), kInvite.size());
    osip_contact_t* contact = nullptr;
    osip_message_get_contact(message, 0, &contact);
    benchmark::DoNotOptimize(contact);
    return message;
}

void parse(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(readInvite());
}
void parse_osip(benchmark::State& state) {
    // libosip2 needs this before its first parse. Each of its benchmarks does it, since a filter
    // may run one without the other, and does it outside the timed loop.
    parser_init();
    for (auto _ : state) osip_message_free(readWithOsip());
}
BENCHMARK(parse);
BENCHMARK(parse_osip);

void forward(benchmark::State& state) {
    for (auto _ : state) {
        auto message = readInvite();
        // The added header makes the output differ from the input, so handing back the received
        // bytes would not do.
        message->addHeader(resip::ExtensionHeader("X-Hop"), "edge");
        benchmark::DoNotOptimize(message->toWire());
    }
}
void forward_osip(benchmark::State& state) {
    parser_init();
    for (auto _ : state) {
        osip_message_t* message = readWithOsip();
        osip_message_set_header(message, "X-Hop", "edge");
        char* text = nullptr;
        std::size_t length = 0;
        osip_message_to_str(message, &text, &length);
        benchmark::DoNotOptimize(text);
        // osip_message_to_str() allocates the text and leaves it to the caller, apart from the
        // message, so both are freed in every round.
        osip_free(text);
        osip_message_free(message);
    }
}
BENCHMARK(forward);
BENCHMARK(forward_osip);

}  // namespace
