#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/Data.h"
#include "base/GenericIPAddress.h"

namespace resip {

// The lines of a session description, as plain values: RFC 4566 5. Text that would break a line
// apart is refused when the description is written.

/// o=
struct SdpOrigin {
    SdpOrigin() = default;
    SdpOrigin(Data user, std::uint64_t sessionId, std::uint64_t version, Data address);

    Data user = "-";
    std::uint64_t sessionId = 0;
    std::uint64_t version = 0;
    IpVersion ipVersion = IpVersion::V4;
    Data address;
};

/// c=
struct SdpConnection {
    SdpConnection() = default;
    explicit SdpConnection(Data address);

    IpVersion ipVersion = IpVersion::V4;
    Data address;  ///< "": there is no such line
    int ttl = 0;   ///< 0: not written
    int addressCount = 1;
};

/// b=
struct SdpBandwidth {
    Data modifier;            ///< "AS", "TIAS", "RR"
    std::uint32_t value = 0;  ///< kbit/s, but bit/s of TIAS, RR and RS
};

/// t= with its r=. Seconds since 1900; 0 means no limit.
struct SdpTime {
    struct Repeat {
        std::int64_t interval = 0;
        std::int64_t duration = 0;
        std::vector<std::int64_t> offsets;
    };

    std::uint64_t start = 0;
    std::uint64_t stop = 0;
    std::vector<Repeat> repeats;
};

/// One adjustment of z=
struct SdpZone {
    std::uint64_t time = 0;
    std::int64_t offset = 0;  ///< seconds
};

/// k=
struct SdpEncryption {
    enum class Method { None, Prompt, Clear, Base64, Uri };

    Method method = Method::None;
    Data key;
};

/// e= and p=
struct SdpContact {
    Data address;
    Data text;  ///< who that is
};

/// A payload type, with its a=rtpmap and a=fmtp.
struct SdpCodec {
    Data name;
    int payloadType = 0;
    int clockRate = 0;
    Data encodingParameters;  ///< the number of channels, "" for one
    Data formatParameters;

    /// What a payload type means without an a=rtpmap: RFC 3551 6. Nothing has no name.
    static SdpCodec ofStaticType(int payloadType);
    /// Whether a peer cannot know it by its payload type alone.
    bool needsRtpmap() const;
};

/// The a= of a session or of a medium, in order. Names are compared with their case.
class SdpAttributes {
public:
    struct Attribute {
        Data name;
        Data value;  ///< "" for a flag
    };

    bool exists(std::string_view name) const noexcept;
    std::vector<Data> getValues(std::string_view name) const;
    /// "" when there is none.
    Data getFirstValue(std::string_view name) const;
    void add(std::string_view name, std::string_view value);
    void clear(std::string_view name);

    using Iterator = std::vector<Attribute>::const_iterator;
    Iterator begin() const noexcept { return mAttributes.begin(); }
    Iterator end() const noexcept { return mAttributes.end(); }
    std::size_t size() const noexcept { return mAttributes.size(); }

private:
    Iterator find(std::string_view name) const noexcept;

    std::vector<Attribute> mAttributes;
};

}  // namespace resip
