/*
 * Builds the values of single lines and answers questions about them. The constructors derive the
 * IP version from the address text. A codec is compared with a table of fixed payload types to
 * decide whether it must be spelled out. Attributes stay in a plain list searched from the front,
 * so names may repeat and their order is kept.
 */
#include "SdpLines.h"

#include <algorithm>

namespace resip {
namespace {

constexpr struct {
    int payloadType;
    const char* name;
    int clockRate;
    const char* channels;
} kStaticTypes[] = {
    {0, "PCMU", 8000, ""},   {3, "GSM", 8000, ""},    {4, "G723", 8000, ""},
    {5, "DVI4", 8000, ""},   {6, "DVI4", 16000, ""},  {7, "LPC", 8000, ""},
    {8, "PCMA", 8000, ""},   {9, "G722", 8000, ""},   {10, "L16", 44100, "2"},
    {11, "L16", 44100, ""},  {12, "QCELP", 8000, ""}, {13, "CN", 8000, ""},
    {14, "MPA", 90000, ""},  {15, "G728", 8000, ""},  {16, "DVI4", 11025, ""},
    {17, "DVI4", 22050, ""}, {18, "G729", 8000, ""},  {25, "CelB", 90000, ""},
    {26, "JPEG", 90000, ""}, {28, "nv", 90000, ""},   {31, "H261", 90000, ""},
    {32, "MPV", 90000, ""},  {33, "MP2T", 90000, ""}, {34, "H263", 90000, ""},
};

// Any colon makes it IPv6; a host name or an empty address counts as IPv4.
IpVersion versionOf(std::string_view address) {
    return address.find(':') == address.npos ? IpVersion::V4 : IpVersion::V6;
}

}  // namespace

// The version is worked out while the parameter still has its text: ipVersion is declared before
// address, so it is initialised before the move.
SdpOrigin::SdpOrigin(Data user, std::uint64_t sessionId, std::uint64_t version, Data address)
    : user(std::move(user)),
      sessionId(sessionId),
      version(version),
      ipVersion(versionOf(address)),
      address(std::move(address)) {}

SdpConnection::SdpConnection(Data address)
    : ipVersion(versionOf(address)), address(std::move(address)) {}

SdpCodec SdpCodec::ofStaticType(int payloadType) {
    for (const auto& [type, name, clockRate, channels] : kStaticTypes) {
        if (type == payloadType) return {name, type, clockRate, channels};
    }
    // Its payloadType is 0, which is also PCMU, so callers have to test the name.
    return {};
}

// Payload type 0 as PCMU at 8000 needs none; 96 has no entry, so a name like "opus" differs from
// the empty one. A channel count of "1" also differs from "".
bool SdpCodec::needsRtpmap() const {
    const SdpCodec known = ofStaticType(payloadType);
    return !formatParameters.empty() || !known.name.equalsNoCase(name) ||
           known.clockRate != clockRate || known.encodingParameters != encodingParameters;
}

SdpAttributes::Iterator SdpAttributes::find(std::string_view name) const noexcept {
    return std::find_if(begin(), end(), [&](const Attribute& one) { return one.name == name; });
}

bool SdpAttributes::exists(std::string_view name) const noexcept {
    return find(name) != end();
}

// A flag gives "" too; exists() tells it from a missing attribute.
Data SdpAttributes::getFirstValue(std::string_view name) const {
    const auto first = find(name);
    return first == end() ? Data() : first->value;
}

std::vector<Data> SdpAttributes::getValues(std::string_view name) const {
    std::vector<Data> values;
    for (const Attribute& one : mAttributes) {
        if (one.name == name) values.push_back(one.value);
    }
    return values;
}

void SdpAttributes::add(std::string_view name, std::string_view value) {
    mAttributes.push_back({name, value});
}

void SdpAttributes::clear(std::string_view name) {
    std::erase_if(mAttributes, [&](const Attribute& one) { return one.name == name; });
}

}  // namespace resip
