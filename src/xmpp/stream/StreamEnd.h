#pragma once

#include <iosfwd>
#include <string>

namespace Orvane::Xmpp {

/// Why a stream is over.
struct StreamEnd {
    enum class Reason {
        Closed,  ///< by the server
        IoError,
        DnsError,
        ConnectionRefused,
        ParseError,
        StreamError,  ///< `condition` says which
        TlsFailed,
        CompressionFailed,
        NoLoginMethod,
        LoginRefused,
        LoginPutOff,  ///< the server cannot tell now whether the password is right
        BindRefused,
        ResumeRefused,
    };
    Reason reason = Reason::Closed;
    std::string condition;  ///< as in RFC 6120: "conflict"
    std::string text;       ///< what came with it
};

std::ostream& operator<<(std::ostream& out, const StreamEnd& end);

}  // namespace Orvane::Xmpp
