#include "ZmsiCodec.h"

namespace webrtc_recon {

// RFC 3551 4.5.2: G.722 samples at 16000 Hz and stands in session descriptions with 8000.
int ZmsiCodec::rtpRate() const {
    return is("G722") ? 8000 : codec.plfreq;
}

}  // namespace webrtc_recon
