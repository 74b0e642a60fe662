#pragma once

#include <optional>
#include <vector>

#include "msrp/Uri.h"
#include "sip/message/SdpContents.h"

namespace Orvane::Sessions {

/// A chat's or a file's line of a session description (RFC 4975 8, RFC 4145).
struct MsrpMedium {
    std::vector<Msrp::Uri> path;  ///< the first is the neighbour, the last the peer
    bool isPeerActive = false;    ///< he makes the connection

    /// Nothing when the line cannot be used: no path, or TLS.
    static std::optional<MsrpMedium> read(const resip::SdpMedium& line);
};

/// Whom to connect to when the peer has answered with `path` in `line`. Boxes on the way that stand
/// for him write themselves into c= and m= alone.
Msrp::Uri neighbourOf(const std::vector<Msrp::Uri>& path, const resip::SdpMedium& line);

/// Our own line: where we are reached and what we take.
resip::SdpMedium makeMsrpLine(const Msrp::Uri& local, std::string_view direction,
                              std::string_view acceptTypes, std::string_view wrappedTypes = {});
/// Says who connects. It ends the line.
void addSetup(resip::SdpMedium& line, bool isActive);
/// A description without media yet.
resip::SdpContents makeDescription(std::string_view creator, std::string_view address);
/// A line that we do not take, as the answer must have it.
resip::SdpMedium refusedLine(const resip::SdpMedium& offered);

}  // namespace Orvane::Sessions
