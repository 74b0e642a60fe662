#pragma once

#include "SdpMediaLine.h"

namespace sdpcontainer {

/// r=, in seconds
struct SdpTimeRepeat {
    std::uint32_t interval = 0, duration = 0;
    std::vector<std::uint32_t> offsets;
};

/// t=, in seconds since 1900
struct SdpTime {
    std::uint64_t start = 0, stop = 0;
    std::vector<SdpTimeRepeat> repeats;
};

/// One adjustment of z=
struct SdpTimeZone {
    std::uint64_t time = 0;
    std::int64_t offset = 0;  ///< seconds
};

/// a=group
struct SdpGroup {
    GroupSemantics semantics = GroupSemantics::None;
    std::vector<resip::Data> mids;
};

/// o=
struct SdpOriginator {
    resip::Data userName;
    std::uint64_t sessionId = 0, sessionVersion = 0;
    NetworkType networkType = NetworkType::None;
    AddressType addressType = AddressType::None;
    resip::Data address;
};

/// A session description in which everything has been read: numbers, keys, candidates. Nobody need
/// know the grammar of an attribute to ask what a peer wants.
struct Sdp {
    int version = 1;
    SdpOriginator originator;
    resip::Data name, information, uri;
    std::vector<resip::Data> emails, phones;
    std::vector<SdpBandwidth> bandwidths;
    std::vector<SdpTime> times;
    std::vector<SdpTimeZone> timeZones;

    resip::Data category, keywords, tool, charset;
    resip::Data language, descriptionLanguage;
    ConferenceType conferenceType = ConferenceType::None;
    double maxPacketRate = 0;
    bool icePassive = false;
    bool iceLite = false;  ///< who says it leaves all checks to the other: RFC 8445 2.5
    std::vector<SdpGroup> groups;

    std::vector<SdpMediaLine> mediaLines;
};

}  // namespace sdpcontainer
