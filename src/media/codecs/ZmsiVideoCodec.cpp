#include "ZmsiVideoCodec.h"

namespace webrtc_recon {

void ZmsiVideoCodec::setPayloadType(int type) {
    for (Form& form : mForms) form.codec.plType = type--;
}

}  // namespace webrtc_recon
