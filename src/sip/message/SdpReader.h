#pragma once

#include <string_view>

#include "SdpSession.h"

namespace resip {

class ParseBuffer;

/// Reads a session description: RFC 4566.
///
/// Lines of unknown types are skipped, and a missing t= or s= does no harm. A description that
/// nobody could follow throws a ParseException, and so does one with more of anything than a call
/// needs: callers loop over what it holds.
class SdpReader {
public:
    /// Lines for files and chats. Where there is any other, 64 in all.
    static constexpr std::size_t kMostMessageMedia = 1000;

    static SdpSession read(std::string_view text);

private:
    /// What the m= line names, until all that is said of it is known.
    struct Format {
        std::string_view text;
        std::string_view rtpmap;
        std::string_view fmtp;
    };

    void line(char type, std::string_view value);
    void sessionLine(char type, std::string_view value);
    void medium(std::string_view value);
    /// Its payload types become codecs, as far as somebody says what they are.
    void finishMedium();
    void attribute(std::string_view value);
    bool formatAttribute(std::string_view name, std::string_view value);

    SdpSession mSession;
    SdpSessionDefaults mDefaults;
    SdpMedium mMedium;
    bool mInMedium = false;
    std::vector<Format> mFormats;
};

}  // namespace resip
