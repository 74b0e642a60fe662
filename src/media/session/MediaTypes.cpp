/*
 * Gives the words by which descriptions name media and directions; None has no such word in SDP
 * and comes out as "none".
 */
#include "MediaTypes.h"

namespace recon {

const char* toString(MediaType type) {
    return type == MediaType::Audio ? "audio" : "video";
}

const char* toString(MediaDirection direction) {
    switch (direction) {
        case MediaDirection::SendReceive:
            return "sendrecv";
        case MediaDirection::SendOnly:
            return "sendonly";
        case MediaDirection::ReceiveOnly:
            return "recvonly";
        case MediaDirection::Inactive:
            return "inactive";
        case MediaDirection::None:
            break;
    }
    return "none";
}

}  // namespace recon
