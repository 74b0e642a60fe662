#pragma once

#include <optional>

#include "ZmsiVideoCodec.h"

namespace webrtc_recon {

/// RFC 4588: packets that are sent again, in a stream of their own. Stands in a description once
/// for each form of H.264, by whose payload type the two are matched.
class RtxCodecImpl final : public ZmsiVideoCodec {
public:
    static constexpr std::string_view kName = "rtx";

    RtxCodecImpl();

    /// Its name says nothing.
    bool meansTheSame(std::string_view, std::string_view) const override { return false; }

    /// The payload type that such a line repairs.
    static std::optional<int> repairedType(std::string_view formatParameters);
    static resip::Data formatParametersFor(int repairedType);
};

}  // namespace webrtc_recon
