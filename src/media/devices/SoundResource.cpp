/*
 * Reads the texts that name sounds: the beginning decides the kind, and the details of a tone or
 * the path of a file are taken from the rest. Nothing is opened or played here, and no state is
 * kept.
 */
#include "SoundResource.h"

#include <algorithm>

#include "base/Utils.h"
#include "sip/message/Uri.h"

namespace Orvane {
namespace Media {

namespace {
constexpr std::string_view kFile = "file:";
constexpr std::string_view kAttenuation = "attdb=";
constexpr int kGreatestAttenuation = 36;
}  // namespace

SoundSourceType getSoundSourceType(std::string_view resource) {
    if (resource.starts_with("tone:")) return SoundSourceType::Tone;
    if (resource.starts_with("silence:")) return SoundSourceType::Silence;
    if (resource.starts_with(kFile)) return SoundSourceType::File;
    if (resource.starts_with("seq:")) return SoundSourceType::Sequence;
    return SoundSourceType::Other;
}

std::optional<Tone> parseToneUri(std::string_view resource) {
    if (getSoundSourceType(resource) != SoundSourceType::Tone) return std::nullopt;
    Tone tone;
    try {
        const resip::Uri uri(resource);
        const resip::Data name(uri.host());
        // A single character is looked up as a DTMF key, with event 0 for an unknown one; longer
        // names are read as numbers, so "tone:66" gives 66.
        tone.event = name.size() == 1 ? static_cast<int>(Utils::dtmfCharToCode(name[0]).value_or(0))
                                      : name.toInt();
        if (const auto ms = uri.param("duration"); !ms.empty()) tone.ms = std::max(ms.toInt(), 0);
    } catch (const std::exception&) {
        return std::nullopt;
    }
    // Searched for in the raw text, not among the parameters of the Uri. A value outside 0 to 36
    // leaves the default of 10.
    if (const auto at = resource.find(kAttenuation); at != resource.npos) {
        const int db = resip::Data(resource.substr(at + kAttenuation.size())).toInt();
        if (db >= 0 && db <= kGreatestAttenuation) tone.attenuationDb = db;
    }
    return tone;
}

resip::Data soundFile(std::string_view resource) {
    if (resource.starts_with(kFile)) resource.remove_prefix(kFile.size());
    if (resource.starts_with("///")) resource.remove_prefix(2);  // RFC 8089: no host
    return resource;
}

}  // namespace Media
}  // namespace Orvane
