#pragma once

#include <string>
#include <string_view>

#include "SdpSession.h"

namespace resip {

/// Writes a session description, its lines in the order of RFC 4566 5. Throws a ParseException for
/// text that would break a line apart.
class SdpWriter {
public:
    static std::string write(const SdpSession& session);

private:
    void session(const SdpSession& session);
    void medium(const SdpMedium& medium);
    void codec(const SdpCodec& codec, bool withRtpmap);
    void connection(const SdpConnection& connection);
    void bandwidths(const std::vector<SdpBandwidth>& bandwidths);
    void time(const SdpTime& time);
    void encryption(const SdpEncryption& encryption);
    void attributes(const SdpAttributes& attributes);
    /// No line at all when there is no text.
    void optional(char type, std::string_view text);
    template <typename... Texts>
    void line(char type, const Texts&... texts);

    std::string mOut;
};

}  // namespace resip
