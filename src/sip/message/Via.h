#pragma once

#include "HostPort.h"
#include "WrittenValue.h"

namespace resip {

/// One hop of a request: `SIP/2.0/TLS host:port;branch=...`.
class Via : public WrittenValue {
public:
    Via() noexcept;  ///< SIP/2.0 with transport and sent-by left for the stack to fill in
    explicit Via(std::string_view text);
    explicit Via(Received text);

    std::string_view protocol() const noexcept;   ///< "SIP/2.0"
    std::string_view transport() const noexcept;  ///< "UDP"; "" until it is known
    void setTransport(std::string_view transport);
    std::string_view sentByHost() const noexcept;      ///< an IPv6 address without its brackets
    int sentByPort() const noexcept { return mPort; }  ///< 0: none
    void setSentBy(std::string_view host, int port);
    std::string_view branch() const noexcept;
    void setBranch(std::string_view branch);

    /// The sender asks for, or was told, the port that its request came from (RFC 3581).
    bool hasRport() const noexcept { return hasParam("rport"); }
    int rport() const noexcept;  ///< 0: asked for, not told
    /// RFC 5118 4.5: an IPv6 address may have brackets; here it has none.
    std::string_view received() const noexcept { return withoutBrackets(rawParam("received")); }
    void setReceived(std::string_view address);

private:
    enum Part { kProtocol, kTransport, kHost, kPort };  ///< `SIP/2.0/`, `UDP`, ` host`, `:5060`
    void cut();

    int mPort = 0;
};

}  // namespace resip
