/*
 * Asks for two host names, the first of a name server that stays silent, and requires the second
 * to be answered within three seconds although the first still waits.
 */
#include "phone/HostNames.h"

#include <future>

#include "OwnNetwork.h"
#include "base/Socket.h"
#include "phone/AsioHolder.h"

namespace Orvane {
namespace {

TEST(HostNamesTest, ASilentNameServerHoldsUpNobodyElse) {
    const std::string file = testing::TempDir() + "resolv.conf-" + std::to_string(::getpid());
    std::ofstream(file) << "nameserver 127.0.0.1\n";
    // A mount namespace of its own, made private first, keeps the replaced /etc/resolv.conf from
    // showing up elsewhere.
    if (!resip::enterEmptyNetwork() || !resip::leave(CLONE_NEWNS) ||
        std::system(
            ("mount --make-rprivate / && mount --bind " + file + " /etc/resolv.conf").c_str()) !=
            0) {
        GTEST_SKIP() << "needs a network of its own";
    }
    const resip::Tuple nameServer("127.0.0.1", 53, resip::TransportType::UDP);
    const int silent = resip::createSocketFor(nameServer);
    // Bound and never read: queries arrive and get no answer, whereas a closed port would be
    // refused at once.
    ASSERT_EQ(::bind(silent, &nameServer.getSockaddr(), nameServer.length()), 0);

    const auto asio = AsioHolder::create();
    asio->start();
    std::promise<bool> isKnown;
    lookUpHostName(asio->ioContext(), "silent.test", "1", [](const auto&, const auto&) {});
    lookUpHostName(asio->ioContext(), "localhost", "7",
                   [&](const auto&, const auto& found) { isKnown.set_value(!found.empty()); });
    auto answer = isKnown.get_future();
    ASSERT_EQ(answer.wait_for(std::chrono::seconds(3)), std::future_status::ready);
    EXPECT_TRUE(answer.get());
    ::close(silent);
    ::unlink(file.c_str());
}

}  // namespace
}  // namespace Orvane
