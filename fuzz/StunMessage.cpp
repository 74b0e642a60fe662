/*
 * Parses the input as a STUN message, calls its getters, and aborts if the peer address changes
 * when a copy gets a new id.
 */
#include "media/transport/StunMessage.h"

#include <cstdlib>

using reTurn::StunMessage;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto message = StunMessage::parse({data, size});
    if (!message) return 0;
    message->getMethod();
    message->errorCode();
    message->unknownAttributes();
    message->isSignedWith("key");
    for (const auto type : {StunMessage::XorMappedAddress, StunMessage::XorPeerAddress,
                            StunMessage::MappedAddress, StunMessage::Priority}) {
        // Each type is asked for in all three forms, whatever the attribute holds.
        message->address(type);
        message->number(type);
        message->number64(type);
    }
    // What it understands it can write again, under another id as well.
    StunMessage copy = *message;
    copy.renewId();
    // In XOR attributes an IPv6 address is masked with the transaction id too, so the copy has to
    // mask it anew to give the same address.
    if (message->address(StunMessage::XorPeerAddress) !=
        copy.address(StunMessage::XorPeerAddress)) {
        std::abort();
    }
    return 0;
}
