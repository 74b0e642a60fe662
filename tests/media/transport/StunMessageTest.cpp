/*
 * Checks the reader and writer of STUN messages against the samples of RFC 5769, against damaged
 * input and against each other. parse() gives nothing for bytes that are no sound message, and
 * isSignedWith() then tells whether a key made the signature. The tests keep these two steps
 * apart, because a message can be well formed and still come from somebody without the key.
 */
#include "media/transport/StunMessage.h"

namespace reTurn {
namespace {

// Two digits make a byte, so "2112" gives 0x21 and 0x12. Comparing i + 1 with the size leaves out
// an odd last digit and also holds for an empty string, where size() - 1 would wrap round.
std::vector<std::uint8_t> bytes(std::string_view hex) {
    std::vector<std::uint8_t> out;
    for (std::size_t i = 0; i + 1 < hex.size(); i += 2) {
        out.push_back(
            static_cast<std::uint8_t>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
    }
    return out;
}

// RFC 5769 2.1 to 2.4, with the fingerprints and signatures that stand there.
constexpr const char* kRequest =
    "000100582112a442b7e7a701bc34d686fa87dfae802200105354554e207465737420636c69656e74002400046e0001"
    "ff"
    "80290008932ff9b151263b36000600096576746a3a68367659202020000800149aeaa70cbfd8cb56781ef2b5b2d3f2"
    "49"
    "c1b571a280280004e57a3bcf";
constexpr const char* kResponse4 =
    "0101003c2112a442b7e7a701bc34d686fa87dfae8022000b7465737420766563746f7220002000080001a147e112a6"
    "43"
    "000800142b91f599fd9e90c38c7489f92af9ba53f06be7d780280004c07d4c96";
constexpr const char* kResponse6 =
    "010100482112a442b7e7a701bc34d686fa87dfae8022000b7465737420766563746f7220002000140002a1470113a9"
    "fa"
    "a5d3f179bc25f4b5bed2b9d900080014a382954e4be67bf11784c97c8292c275bfe3ed4180280004c8fb0b4c";
constexpr const char* kLongTerm =
    "000100602112a44278ad3433c6ad72c029da412e00060012e3839ee38388e383aae38383e382afe382b90000001500"
    "1c"
    "662f2f3439396b39353464364f4c33346f4c394653547679363473410014000b6578616d706c652e6f726700000800"
    "14"
    "f67024656dd64a3e02b8e0712e85c9a28ca89666";

TEST(StunMessage, ReadsTheVectorsOfTheStandard) {
    const auto request = StunMessage::parse(bytes(kRequest));
    ASSERT_TRUE(request);
    EXPECT_EQ(request->getMethod(), StunMessage::Binding);
    EXPECT_EQ(request->find(StunMessage::Username), "evtj:h6vY");
    EXPECT_EQ(request->number(StunMessage::Priority), 0x6e0001ffU);
    EXPECT_EQ(request->number64(StunMessage::IceControlled), 0x932ff9b151263b36U);
    EXPECT_TRUE(request->isSignedWith("VOkJxbRl1RmTxUk/WvJxBt"));
    // Differs from the right password in the case of the last letter only.
    EXPECT_FALSE(request->isSignedWith("VOkJxbRl1RmTxUk/WvJxBT"));

    // An IPv4 address is mixed with the fixed cookie alone, an IPv6 one with the transaction id as
    // well, so each needs a sample of its own. The port is 32853 in both.
    for (const auto& [hex, address] :
         {std::pair(kResponse4, "192.0.2.1"),
          std::pair(kResponse6, "2001:db8:1234:5678:11:2233:4455:6677")}) {
        const auto response = StunMessage::parse(bytes(hex));
        ASSERT_TRUE(response) << address;
        EXPECT_EQ(response->getClass(), StunMessage::Success);
        EXPECT_EQ(response->address(StunMessage::XorMappedAddress),
                  resip::GenericIPAddress::parse(address, 32853));
        EXPECT_TRUE(response->isSignedWith("VOkJxbRl1RmTxUk/WvJxBt"));
    }

    const auto longTerm = StunMessage::parse(bytes(kLongTerm));
    ASSERT_TRUE(longTerm);
    // Long-term credentials do not sign with the password itself but with a digest of user, realm
    // and password. The user name goes in just as it stands in the message.
    const resip::Data user(longTerm->find(StunMessage::Username).value());
    EXPECT_TRUE(
        longTerm->isSignedWith(StunMessage::computeLongTermKey(user, "example.org", "TheMatrIX")));
}

TEST(StunMessage, NoFlippedBitAndNoCutPasses) {
    const auto good = bytes(kRequest);
    const std::size_t fingerprint = good.size() - 8;
    for (std::size_t bit = 0; bit < good.size() * 8; ++bit) {
        // The last eight bytes are the fingerprint: type, length and checksum. In this message of
        // 108 bytes, a flipped bit in byte 100 or 101 changes the type, and the attribute is no
        // longer a fingerprint. The signature does not cover what follows it and would still hold.
        if (bit / 8 == fingerprint || bit / 8 == fingerprint + 1) continue;  // then there is none
        auto bad = good;
        bad[bit / 8] ^= static_cast<std::uint8_t>(1 << bit % 8);
        const auto message = StunMessage::parse(bad);
        // Either step may refuse the message; it only must not pass both.
        EXPECT_FALSE(message && message->isSignedWith("VOkJxbRl1RmTxUk/WvJxBt")) << bit;
    }
    for (std::size_t size = 0; size < good.size(); ++size) {
        EXPECT_FALSE(StunMessage::parse(std::span(good).first(size))) << size;
    }
}

TEST(StunMessage, WhatItWritesItReads) {
    StunMessage written(StunMessage::Request, StunMessage::ChannelBind);
    const auto peer = *resip::GenericIPAddress::parse("2001:db8::7", 4000);
    written.addAddress(StunMessage::XorPeerAddress, peer);
    // The new id comes after the address on purpose. An IPv6 address is mixed with the id, so it
    // can be read back below only if the message written out uses the new one for it.
    written.renewId();
    // Three bytes, so the value needs padding to four, which must not turn up in what is read.
    written.add(StunMessage::TurnData, "odd");
    written.add(StunMessage::RequestedAddressFamily, std::string(4, '\1'));
    std::string wire = written.encode("key", false);
    // Somebody on the way adds what is not signed.
    const std::string forged("\0\x25\0\0", 4);
    // An attribute without a value, of type 0x0025. The length is given to the string because the
    // text contains zeros.
    wire += forged;
    // Bytes 2 and 3 of the head hold the length of all that follows the head. It has to grow by
    // the four new bytes, or the message would be refused for its size and not reach the check
    // below.
    wire[3] = static_cast<char>(wire[3] + 4);
    const auto read =
        StunMessage::parse({reinterpret_cast<const std::uint8_t*>(wire.data()), wire.size()});
    ASSERT_TRUE(read);
    EXPECT_EQ(read->getMethod(), StunMessage::ChannelBind);
    EXPECT_EQ(read->id(), written.id());
    EXPECT_EQ(read->address(StunMessage::XorPeerAddress), peer);
    EXPECT_EQ(read->find(StunMessage::TurnData), "odd");
    EXPECT_EQ(read->unknownAttributes(), std::vector<std::uint16_t>{0x0017});
    // What stands behind the signature is ignored, since anybody could have put it there, while
    // the signature itself still holds.
    EXPECT_FALSE(read->has(StunMessage::UseCandidate));
    EXPECT_TRUE(read->isSignedWith("key"));

    // The answer takes its method from the request.
    StunMessage error(StunMessage::Error, *read);
    error.addError(438, "Stale Nonce");
    EXPECT_EQ(error.errorCode(), 438U);
    EXPECT_EQ(error.getMethod(), StunMessage::ChannelBind);
    EXPECT_EQ(error.getClass(), StunMessage::Error);
}

}  // namespace
}  // namespace reTurn
