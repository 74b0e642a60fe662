/*
 * Gives StreamTransport a PlainChannel for each socket; peer and side are ignored, as only the
 * socket matters here.
 */
#pragma once

#include "StreamTransport.h"

namespace resip {

/// SIP over TCP.
class TcpTransport final : public StreamTransport {
public:
    using StreamTransport::StreamTransport;

private:
    std::unique_ptr<Channel> makeChannel(int socket, const Tuple&, Connection::Side) override {
        return std::make_unique<PlainChannel>(socket);
    }
};

}  // namespace resip
