/*
 * Turns a list of media into the JSON text that a completion URI gets, and enum values into short
 * names for the log. mediaInfoJson() drives one writer over one string, and the write() overloads
 * add a complete object to it, so their caller must have written the key or opened the array
 * before. Names come from EnumNames, and the helpers differ in what they put when it returns null.
 */
#include "MediaInfoJson.h"

#include "base/EnumNames.h"
#include "base/json/WriteMember.h"

namespace Orvane {
namespace PeerConnection {
namespace {

/// "Audio" of "MediaType_Audio".
template <typename Enum>
const char* shortNameOf(Enum value) {
    // The result points into the name, past its first underscore, so there is nothing to copy or
    // free.
    const char* const name = EnumNames<Enum>::nameOf(value);
    return name ? std::strchr(name, '_') + 1 : "Invalid Value";
}

/// A value without a name is a text that holds {"":value}.
template <typename Enum>
std::string textOf(Enum value) {
    const char* const name = EnumNames<Enum>::nameOf(value);
    return name ? name : "{\"\":" + std::to_string(value) + '}';
}

void write(Json::CommandWriter& json, const MediaEncryptionOptions& options) {
    json.StartObject();
    Json::WriteMember(json, "mediaCryptoSuite", options.mediaCryptoSuite);
    json.Key("mediaCryptoSuites");
    json.StartArray();
    for (const MediaCryptoSuite suite : options.mediaCryptoSuites) {
        if (const char* const name = EnumNames<MediaCryptoSuite>::nameOf(suite)) {
            json.String(name);
        } else {
            // An unnamed suite becomes a real object inside the array, whereas textOf() puts the
            // same shape into a string.
            json.StartObject();
            Json::WriteMember(json, "", suite);
            json.EndObject();
        }
    }
    json.EndArray();
    Json::WriteMember(json, "mediaEncryptionMode", textOf(options.mediaEncryptionMode));
    Json::WriteMember(json, "secureMediaRequired", options.secureMediaRequired);
    json.EndObject();
}

void write(Json::CommandWriter& json, const MediaCodec& codec) {
    json.StartObject();
    Json::WriteMember(json, "codecFrequency", codec.codecFrequency);
    Json::WriteMember(json, "codecPayloadName", codec.codecPayloadName);
    json.EndObject();
}

}  // namespace

std::string mediaInfoJson(const orv::vector<PeerConnectionMediaInfo>& media) {
    std::string text;
    // The writer puts its output into text, which is whole JSON once the outer object is closed.
    Json::CommandWriter json(text);
    json.StartObject();
    json.Key("mediaInfo");
    json.StartArray();
    for (const PeerConnectionMediaInfo& info : media) {
        json.StartObject();
        json.Key("codecs");
        json.StartArray();
        for (const MediaCodec& codec : info.codecs) write(json, codec);
        json.EndArray();
        Json::WriteMember(json, "label", info.label);
        Json::WriteMember(json, "mediaDirection", textOf(info.mediaDirection));
        json.Key("mediaEncryptionOptions");
        write(json, info.mediaEncryptionOptions);
        Json::WriteMember(json, "mediaStream", info.mediaStream);
        // The engine's channel as onMediaStreamReady() stored it, not to be confused with
        // mediaStream, the handle of the medium.
        Json::WriteMember(json, "mediaStreamId", info.mediaStreamId);
        Json::WriteMember(json, "mediaType", textOf(info.mediaType));
        json.EndObject();
    }
    json.EndArray();
    json.EndObject();
    return text;
}

const char* shortName(MediaType type) {
    return shortNameOf(type);
}
const char* shortName(MediaDirection direction) {
    return shortNameOf(direction);
}

}  // namespace PeerConnection
}  // namespace Orvane
