#include "SdpLines.h"

#include <algorithm>

namespace resip {
namespace {

IpVersion versionOf(std::string_view address) {
    return address.find(':') == address.npos ? IpVersion::V4 : IpVersion::V6;
}

}  // namespace

SdpOrigin::SdpOrigin(Data user, std::uint64_t sessionId, std::uint64_t version, Data address)
    : user(std::move(user)),
      sessionId(sessionId),
      version(version),
      ipVersion(versionOf(address)),
      address(std::move(address)) {}

SdpConnection::SdpConnection(Data address)
    : ipVersion(versionOf(address)), address(std::move(address)) {}

const SdpCodec* SdpCodec::ofStaticType(int payloadType) noexcept {
    static const std::vector<SdpCodec> codecs{
        {"PCMU", 0, 8000},       {"GSM", 3, 8000},    {"G723", 4, 8000},   {"DVI4", 5, 8000},
        {"DVI4", 6, 16000},      {"LPC", 7, 8000},    {"PCMA", 8, 8000},   {"G722", 9, 8000},
        {"L16", 10, 44100, "2"}, {"L16", 11, 44100},  {"QCELP", 12, 8000}, {"CN", 13, 8000},
        {"MPA", 14, 90000},      {"G728", 15, 8000},  {"DVI4", 16, 11025}, {"DVI4", 17, 22050},
        {"G729", 18, 8000},      {"CelB", 25, 90000}, {"JPEG", 26, 90000}, {"nv", 28, 90000},
        {"H261", 31, 90000},     {"MPV", 32, 90000},  {"MP2T", 33, 90000}, {"H263", 34, 90000},
    };
    const auto codec = std::find_if(codecs.begin(), codecs.end(), [=](const SdpCodec& one) {
        return one.payloadType == payloadType;
    });
    return codec == codecs.end() ? nullptr : &*codec;
}

SdpAttributes::Iterator SdpAttributes::find(std::string_view name) const noexcept {
    return std::find_if(begin(), end(), [&](const Attribute& one) { return one.name == name; });
}

bool SdpAttributes::exists(std::string_view name) const noexcept {
    return find(name) != end();
}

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
