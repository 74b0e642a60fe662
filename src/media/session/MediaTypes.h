#pragma once

namespace recon {

enum class MediaType { Audio, Video };
inline constexpr MediaType kMediaTypes[] = {MediaType::Audio, MediaType::Video};
const char* toString(MediaType type);  ///< as descriptions name it: "audio"

/// Seen from the side that says it. None: no such medium.
enum class MediaDirection { None, SendReceive, SendOnly, ReceiveOnly, Inactive };
const char* toString(MediaDirection direction);  ///< "sendrecv"; "none"

/// How the keys of a medium are agreed: in the description itself, or between the two streams.
enum class SecureMediaMode { None, Sdes, Dtls };

}  // namespace recon
