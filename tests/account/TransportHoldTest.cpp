#include "account/TransportHold.h"

#include <gtest/gtest.h>

namespace Orvane {
namespace SipAccount {
namespace {

struct Step {
    NetworkTransport network;
    bool hasCalls;
    bool postponed;
    const char* boundTo;
};

TEST(TransportHold, StaysOnTheCellularNetworkUnderACall) {
    resip::SipStack stack({});
    AccountTransports::UdpPorts ports{};
    AccountTransports transports(stack, ports);
    SipAccountSettings settings;
    settings.sipTransportType = SipAccountTransport_UDP;
    settings.ipVersion = IpVersion_V4;
    transports.open(settings);
    const resip::Transport* const udp =
        transports.find(resip::TransportType::UDP, resip::IpVersion::V4);
    const int port = udp->port();

    TransportHold hold(transports);
    hold.onRegistered(udp, "127.0.0.1", TransportWWAN);
    EXPECT_FALSE(hold.postpones(TransportWiFi, TransportHoldover_V6, true));
    for (const Step& step : {
             Step{TransportWiFi, false, false, "0.0.0.0"},
             Step{TransportWiFi, true, true, "127.0.0.1"},
             Step{TransportWiFi, true, true, "127.0.0.1"},
             Step{TransportWWAN, true, true, "0.0.0.0"},
             Step{TransportWWAN, true, false, "0.0.0.0"},
             Step{TransportWiFi, true, true, "127.0.0.1"},
         }) {
        EXPECT_EQ(hold.postpones(step.network, TransportHoldover_V4, step.hasCalls),
                  step.postponed);
        EXPECT_EQ(udp->tuple().addressText(), step.boundTo);
        EXPECT_EQ(udp->port(), port);
    }
    EXPECT_TRUE(hold.onCallsEnded());
    EXPECT_FALSE(hold.onCallsEnded());
}

TEST(AccountTransports, HearOverTcpWhatIsTooLargeForUdp) {
    SipAccountSettings settings;
    settings.excludeEncryptedTransports = true;
    bool hasOnePort = false;
    for (int i = 0; i < 3 && !hasOnePort; ++i) {  // another program may have it for TCP
        resip::SipStack stack({});
        AccountTransports::UdpPorts ports{};
        AccountTransports transports(stack, ports);
        transports.open(settings);
        const auto portOf = [&](resip::TransportType type) {
            return transports.find(type, resip::IpVersion::V4)->port();
        };
        hasOnePort = portOf(resip::TransportType::TCP) == portOf(resip::TransportType::UDP);
    }
    EXPECT_TRUE(hasOnePort);
}

}  // namespace
}  // namespace SipAccount
}  // namespace Orvane
