#include "MediaInfoJson.h"

#include "base/json/WriteMember.h"

namespace Orvane {
namespace PeerConnection {
namespace {

constexpr std::pair<MediaCryptoSuite, const char*> kSuites[] = {
    {MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32, "MediaCryptoSuite_AES_CM_128_HMAC_SHA1_32"},
    {MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80, "MediaCryptoSuite_AES_CM_128_HMAC_SHA1_80"},
    {MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32, "MediaCryptoSuite_AES_CM_256_HMAC_SHA1_32"},
    {MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80, "MediaCryptoSuite_AES_CM_256_HMAC_SHA1_80"},
    {MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32, "MediaCryptoSuite_AES_CM_192_HMAC_SHA1_32"},
    {MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80, "MediaCryptoSuite_AES_CM_192_HMAC_SHA1_80"},
    {MediaCryptoSuite_AEAD_AES_128_GCM, "MediaCryptoSuite_AEAD_AES_128_GCM"},
    {MediaCryptoSuite_AEAD_AES_256_GCM, "MediaCryptoSuite_AEAD_AES_256_GCM"},
};
constexpr std::pair<MediaEncryptionMode, const char*> kEncryptionModes[] = {
    {MediaEncryptionMode_Unencrypted, "MediaEncryptionMode_Unencrypted"},
    {MediaEncryptionMode_SRTP_SDES_Encrypted, "MediaEncryptionMode_SRTP_SDES_Encrypted"},
    {MediaEncryptionMode_SRTP_DTLS_Encrypted, "MediaEncryptionMode_SRTP_DTLS_Encrypted"},
};
constexpr std::pair<MediaType, const char*> kTypes[] = {{MediaType_Audio, "MediaType_Audio"},
                                                        {MediaType_Video, "MediaType_Video"}};
constexpr std::pair<MediaDirection, const char*> kDirections[] = {
    {MediaDirection_None, "MediaDirection_None"},
    {MediaDirection_SendRecv, "MediaDirection_SendRecv"},
    {MediaDirection_SendOnly, "MediaDirection_SendOnly"},
    {MediaDirection_RecvOnly, "MediaDirection_RecvOnly"},
    {MediaDirection_Inactive, "MediaDirection_Inactive"},
};

/// Null for a value that has none.
template <typename Enum, std::size_t size>
const char* nameOf(const std::pair<Enum, const char*> (&names)[size], Enum value) {
    for (const auto& [known, name] : names) {
        if (known == value) return name;
    }
    return nullptr;
}

/// "Audio" of "MediaType_Audio".
template <typename Enum, std::size_t size>
const char* shortNameOf(const std::pair<Enum, const char*> (&names)[size], Enum value) {
    const char* const name = nameOf(names, value);
    return name ? std::strchr(name, '_') + 1 : "Invalid Value";
}

/// A value without a name is a text that holds {"":value}.
template <typename Enum, std::size_t size>
std::string textOf(const std::pair<Enum, const char*> (&names)[size], Enum value) {
    const char* const name = nameOf(names, value);
    return name ? name : "{\"\":" + std::to_string(value) + '}';
}

void write(Json::CommandWriter& json, const MediaEncryptionOptions& options) {
    json.StartObject();
    Json::WriteMember(json, "mediaCryptoSuite", options.mediaCryptoSuite);
    json.Key("mediaCryptoSuites");
    json.StartArray();
    for (const MediaCryptoSuite suite : options.mediaCryptoSuites) {
        if (const char* const name = nameOf(kSuites, suite)) {
            json.String(name);
        } else {
            json.StartObject();
            Json::WriteMember(json, "", suite);
            json.EndObject();
        }
    }
    json.EndArray();
    Json::WriteMember(json, "mediaEncryptionMode",
                      textOf(kEncryptionModes, options.mediaEncryptionMode));
    Json::WriteMember(json, "secureMediaRequired", options.secureMediaRequired);
    json.EndObject();
}

}  // namespace

RECORD(MediaCodec) {
    FIELDS(codecFrequency, codecPayloadName);
}

std::string mediaInfoJson(const orv::vector<PeerConnectionMediaInfo>& media) {
    std::string text;
    Json::CommandWriter json(text);
    json.StartObject();
    json.Key("mediaInfo");
    json.StartArray();
    for (const PeerConnectionMediaInfo& info : media) {
        json.StartObject();
        Json::WriteMember(json, "codecs", info.codecs);
        Json::WriteMember(json, "label", info.label);
        Json::WriteMember(json, "mediaDirection", textOf(kDirections, info.mediaDirection));
        json.Key("mediaEncryptionOptions");
        write(json, info.mediaEncryptionOptions);
        Json::WriteMember(json, "mediaStream", info.mediaStream);
        Json::WriteMember(json, "mediaStreamId", info.mediaStreamId);
        Json::WriteMember(json, "mediaType", textOf(kTypes, info.mediaType));
        json.EndObject();
    }
    json.EndArray();
    json.EndObject();
    return text;
}

const char* shortName(MediaType type) {
    return shortNameOf(kTypes, type);
}
const char* shortName(MediaDirection direction) {
    return shortNameOf(kDirections, direction);
}

}  // namespace PeerConnection
}  // namespace Orvane
