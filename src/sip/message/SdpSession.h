#pragma once

#include "SdpMedium.h"

namespace resip {

/// A session description: RFC 4566. A plain value.
class SdpSession {
public:
    using Medium = SdpMedium;
    using Codec = SdpCodec;

    SdpSession() { setDefaults({}); }

    int version = 0;
    SdpOrigin origin;
    Data name;
    Data information;
    Data uri;
    std::vector<SdpContact> emails;
    std::vector<SdpContact> phones;
    std::vector<SdpBandwidth> bandwidths;
    std::vector<SdpTime> times;  ///< none: "t=0 0" is written
    std::vector<SdpZone> zones;
    SdpEncryption encryption;

    // ---- What also holds for each medium that says nothing else

    /// An empty address when there is none.
    const SdpConnection& connection() const noexcept { return mDefaults->connection; }
    void setConnection(SdpConnection connection);

    bool exists(std::string_view name) const noexcept { return attributes().exists(name); }
    std::vector<Data> getValues(std::string_view name) const {
        return attributes().getValues(name);
    }
    /// "" when there is none.
    Data getFirstValue(std::string_view name) const { return attributes().getFirstValue(name); }
    void addAttribute(std::string_view name, std::string_view value = {});
    void clearAttribute(std::string_view name);
    const SdpAttributes& attributes() const noexcept { return mDefaults->attributes; }

    void setDefaults(SdpSessionDefaults defaults);

    // ---- Media

    std::span<SdpMedium> media() noexcept { return mMedia; }
    std::span<const SdpMedium> media() const noexcept { return mMedia; }
    /// Valid until the next one is added or erased.
    SdpMedium& addMedium(SdpMedium medium);
    void clearMedia() noexcept { mMedia.clear(); }
    template <typename Predicate>
    void eraseMediaIf(Predicate predicate) {
        std::erase_if(mMedia, predicate);
    }

private:
    /// Never changes: media that were copied out of the session have it too.
    std::shared_ptr<const SdpSessionDefaults> mDefaults;
    std::vector<SdpMedium> mMedia;
};

}  // namespace resip
