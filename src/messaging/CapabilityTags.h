#pragma once

#include <orvane/RcsCapability.h>
#include <orvane/Vector.h>

#include "base/Data.h"
#include "sip/message/NameAddr.h"
#include "sip/message/ParserContainer.h"

namespace Orvane::RcsCapabilityDiscovery {

inline constexpr unsigned int kChat = 3;
inline constexpr unsigned int kIpVoiceCall = 12;
inline constexpr unsigned int kIpVideoCall = 13;
inline constexpr unsigned int kRcsIpVoiceCall = 14;
inline constexpr unsigned int kRcsIpVideoCall = 15;

/// Cuts `name="value";rest`. Value and rest may be missing. False for another form.
bool splitFeatureTag(const resip::Data& featureTag, resip::Data* name = nullptr,
                     resip::Data* value = nullptr, resip::Data* rest = nullptr);

/// `;name="values";name...`, to stand behind a Contact. "" for no capabilities. Leaves out those
/// that no Contact could carry.
resip::Data encodeCapabilityTags(const orv::vector<RcsCapability>& capabilities);
/// Puts them there.
void addCapabilityTags(const resip::Data& encoded, resip::NameAddr& contact);

/// What the parameters of Contact or Accept-Contact values announce, each capability once.
orv::vector<RcsCapability> decodeCapabilityTags(
    const resip::ParserContainer<resip::NameAddr>& values);

}  // namespace Orvane::RcsCapabilityDiscovery
