#include "RtxCodecImpl.h"

#include "FormatParameters.h"

namespace webrtc_recon {

RtxCodecImpl::RtxCodecImpl() : ZmsiVideoCodec({"RTX", 1, 90000, 90000}, kName.data()) {
    enabled = false;
}

std::optional<int> RtxCodecImpl::repairedType(std::string_view formatParameters) {
    return formatNumber(formatParameters, "apt", 0, 127);
}

resip::Data RtxCodecImpl::formatParametersFor(int repairedType) {
    return "apt=" + resip::Data(repairedType);
}

}  // namespace webrtc_recon
