#pragma once

#include <memory>
#include <span>

#include "SdpLines.h"

namespace resip {

/// What a session says for all of its media.
struct SdpSessionDefaults {
    SdpConnection connection;
    SdpAttributes attributes;
};

/// A medium of a session description: its m= and the lines below.
///
/// In a session it knows the attributes and the connection that the session gives to all media. A
/// copy keeps them as they were.
class SdpMedium {
public:
    SdpMedium() = default;
    SdpMedium(Data name, int port, Data protocol);

    Data name;  ///< "audio", "video", "message"
    int port = 0;
    int portCount = 1;
    Data protocol;  ///< "RTP/AVP"

    /// What it can carry, the best first.
    std::vector<SdpCodec> codecs;
    /// What follows in the m= line and is no codec: "*", "t38", a payload type without a meaning.
    std::vector<Data> formats;
    /// Write a=rtpmap also for payload types that every peer knows.
    bool alwaysWriteRtpmap = false;

    Data information;
    std::vector<SdpBandwidth> bandwidths;
    SdpEncryption encryption;

    // ---- Attributes. The a=rtpmap and a=fmtp of codecs are not among them.

    /// These look at the session when the medium has no attribute of that name.
    bool exists(std::string_view name) const noexcept { return attributesFor(name).exists(name); }
    std::vector<Data> getValues(std::string_view name) const {
        return attributesFor(name).getValues(name);
    }
    /// "" when there is none.
    Data getFirstValue(std::string_view name) const {
        return attributesFor(name).getFirstValue(name);
    }

    bool existsOwn(std::string_view name) const noexcept { return mAttributes.exists(name); }
    std::vector<Data> getOwnValues(std::string_view name) const {
        return mAttributes.getValues(name);
    }
    void addAttribute(std::string_view name, std::string_view value = {}) {
        mAttributes.add(name, value);
    }
    void clearAttribute(std::string_view name) { mAttributes.clear(name); }
    const SdpAttributes& ownAttributes() const noexcept { return mAttributes; }

    // ---- Where it is to be sent to

    /// Its own; without any, that of the session. Valid until either changes.
    std::span<const SdpConnection> connections() const noexcept;
    const std::vector<SdpConnection>& ownConnections() const noexcept { return mConnections; }
    void addConnection(SdpConnection connection) { mConnections.push_back(std::move(connection)); }
    /// In place of all that it has.
    void setConnection(SdpConnection connection) { mConnections = {std::move(connection)}; }

private:
    friend class SdpSession;

    const SdpAttributes& attributesFor(std::string_view name) const noexcept;

    SdpAttributes mAttributes;
    std::vector<SdpConnection> mConnections;
    std::shared_ptr<const SdpSessionDefaults> mDefaults;
};

}  // namespace resip
