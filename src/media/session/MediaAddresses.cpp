/*
 * Writes the addresses at which a medium can be reached as ICE candidates. Without a chosen path,
 * addAll lists for RTP (component 1) and RTCP (component 2) what has been gathered: host,
 * reflexive and relay. With a path, writeCandidates gives the chosen pair alone, its type
 * translated by kindOf, and names the peer's side of it as well. forgetPath leads back to the
 * gathered addresses.
 */
#include "MediaAddresses.h"

#include "sip/message/SdpMedium.h"

namespace recon {

using reTurn::IceCandidate;
using reTurn::StunTuple;

namespace {

struct Kind {
    const char* name;
    unsigned preference;
    const char* foundation;
};

Kind kindOf(IceCandidate::CandidateType type) {
    switch (type) {
        case IceCandidate::Srflx:
            return {"srflx", 124, "2"};
        case IceCandidate::Prflx:
            return {"prflx", 125, "3"};
        // A chosen relay counts as much as a host: nothing better was found.
        case IceCandidate::Relay:
            return {"relay", 126, "1"};
        default:
            return {"host", 126, "1"};
    }
}

std::string text(const StunTuple& tuple) {
    return std::string(tuple.getAddress().addressText().c_str()) + " " +
           std::to_string(tuple.getPort());
}

bool isKnown(const StunTuple& tuple) {
    return tuple.getTransportType() != StunTuple::None && tuple.getPort() != 0;
}

/// RFC 8839 5.1
void addCandidate(resip::SdpMedium& line, const Kind& kind, unsigned component,
                  const StunTuple& address, const StunTuple& base) {
    std::string value =
        std::string(kind.foundation) + ' ' + std::to_string(component) + " UDP " +
        std::to_string(reTurn::computeCandidatePriority(kind.preference, 65535, component)) + ' ' +
        text(address) + " typ " + kind.name;
    // An address that is not the host's own also names the one behind it. As a string_view the
    // text is compared, not the pointer.
    if (kind.name != std::string_view("host")) {
        value += " raddr " + std::string(base.getAddress().addressText().c_str()) + " rport " +
                 std::to_string(base.getPort());
    }
    line.addAttribute("candidate", value);
}

void addAll(resip::SdpMedium& line, unsigned component, const StunTuple& local,
            const StunTuple& reflexive, const StunTuple& relay) {
    // Without a local address the component is left out altogether, even if a relay is known.
    if (!isKnown(local)) return;
    addCandidate(line, {"host", 126, "1"}, component, local, local);
    if (isKnown(reflexive) && reflexive != local) {
        addCandidate(line, {"srflx", 124, "2"}, component, reflexive, local);
    }
    if (isKnown(relay)) {
        // While all are listed, a relay ranks last: 126 for host, 124 for reflexive, 122 here.
        addCandidate(line, {"relay", 122, "3"}, component, relay,
                     isKnown(reflexive) ? reflexive : local);
    }
}

}  // namespace

const StunTuple& MediaAddresses::rtcp() const {
    // RTCP without an address of its own goes where RTP goes. The reference points into this
    // object, and with a path it ends at forgetPath.
    if (path) return isKnown(path->localRtcp.address) ? path->localRtcp.address : rtp();
    return isKnown(tuples.sessionRtcp) ? tuples.sessionRtcp : tuples.sessionRtp;
}

void MediaAddresses::forgetPath() {
    // A relay that does not carry media is given back.
    if (path && path->localRtp.type != IceCandidate::Relay) tuples.relayRtp = tuples.relayRtcp = {};
    // Only now, as the type of the path had to be read first.
    path.reset();
}

void MediaAddresses::writeCandidates(resip::SdpMedium& line) const {
    if (!path) {
        addAll(line, 1, tuples.localRtp, tuples.reflexiveRtp, tuples.relayRtp);
        addAll(line, 2, tuples.localRtcp, tuples.reflexiveRtcp, tuples.relayRtcp);
        return;
    }
    const Kind kind = kindOf(path->localRtp.type);
    addCandidate(line, kind, 1, path->localRtp.address, tuples.localRtp);
    std::string remote = "1 " + text(path->remoteRtp.address);
    if (isKnown(path->localRtcp.address)) {
        addCandidate(line, kind, 2, path->localRtcp.address, tuples.localRtcp);
        remote += " 2 " + text(path->remoteRtcp.address);
    }
    line.addAttribute("remote-candidates", remote);
}

}  // namespace recon
