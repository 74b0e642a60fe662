#include "CapabilityTags.h"

#include <orvane/Result.h>

#include <algorithm>
#include <array>
#include <iostream>
#include <map>
#include <string>

namespace Orvane::RcsCapabilityDiscovery {
namespace {

#define IARI(application) \
    "+g.3gpp.iari-ref=\"urn%3Aurn-7%3A3gpp-application.ims.iari." application "\""
#define ICSI(service) "urn%3Aurn-7%3A3gpp-service.ims.icsi." service

/// By id, from 1.
constexpr std::array kFeatureTags{
    IARI("gsma-is"),              // image share
    "+g.3gpp.cs-voice",           // video share
    IARI("rcse.im"),              // chat
    IARI("rcs.fullsfgroupchat"),  // group chat with store and forward
    IARI("rcse.ft"),              // file transfer
    IARI("rcs.ftthumb"),          // ... with thumbnail
    IARI("rcs.ftsandfw"),         // ... with store and forward
    IARI("rcs.fthttp"),           // ... by HTTP
    "+g.3gpp.icsi-ref=\"" ICSI("oma.cpm.msg") ";" ICSI("oma.cpm.largemsg") "\"",  // messages
    IARI("gsma-vs"),                                 // video share without a call
    IARI("rcse.sp"),                                 // social presence
    "+g.3gpp.icsi-ref=\"" ICSI("mmtel") "\"",        // voice call
    "+g.3gpp.icsi-ref=\"" ICSI("mmtel") "\";video",  // video call
    "+g.gsma.rcs.ipcall",                            // RCS voice call
    "+g.gsma.rcs.ipcall;video",                      // RCS video call
    "+g.gsma.rcs.ipvideocallonly",                   // ... that cannot go on without video
    IARI("rcs.geopush"),                             // location sent
    IARI("rcs.geopull"),                             // location asked for
    IARI("rcs.geopullft"),                           // ... by file transfer
};

#undef IARI
#undef ICSI

RcsCapability capability(unsigned int id) {
    return {kFeatureTags[id - 1], id};
}

bool contains(const orv::vector<RcsCapability>& list, const RcsCapability& wanted) {
    return std::find(list.begin(), list.end(), wanted) != list.end();
}

void addOnce(orv::vector<RcsCapability>& list, const RcsCapability& added) {
    if (!contains(list, added)) list.push_back(added);
}

/// The pieces between the commas, without empty ones.
std::vector<std::string> listed(const std::string& values) {
    std::vector<std::string> pieces;
    for (std::size_t at = 0; at <= values.size();) {
        const std::size_t comma = std::min(values.find(',', at), values.size());
        if (comma > at) pieces.push_back(values.substr(at, comma - at));
        at = comma + 1;
    }
    return pieces;
}

void addKnown(orv::vector<RcsCapability>& list, const std::string& featureTag) {
    const auto known = std::find(kFeatureTags.begin(), kFeatureTags.end(), featureTag);
    if (known == kFeatureTags.end()) return;
    addOnce(list, capability(static_cast<unsigned>(known - kFeatureTags.begin()) + 1));
}

bool fitsContact(const resip::Data& featureTag) try {
    resip::NameAddr contact;
    addCapabilityTags(";" + featureTag, contact);
    return true;
} catch (const resip::ParseException&) {
    return false;
}

}  // namespace

int RcsCapability::getById(unsigned int id, RcsCapability& out) {
    if (id == 0 || id > kFeatureTags.size()) return kFailed;
    out = capability(id);
    return 0;
}

bool splitFeatureTag(const resip::Data& featureTag, resip::Data* name, resip::Data* value,
                     resip::Data* rest) {
    // A copy, since what is written may be what is read.
    const std::string text = featureTag.toString();
    const auto put = [](resip::Data* out, std::string_view part) {
        if (out) *out = resip::Data(part);
    };
    put(value, "");
    put(rest, "");
    const std::size_t equals = text.find('=');
    if (equals == text.npos) {
        const std::size_t semicolon = text.find(';');
        put(name, text.substr(0, semicolon));
        if (semicolon != text.npos) put(rest, text.substr(semicolon + 1));
        return true;
    }
    put(name, text.substr(0, equals));
    if (equals + 1 == text.size()) return true;
    const std::size_t end = text[equals + 1] == '"' ? text.find('"', equals + 2) : text.npos;
    if (end == text.npos) return false;
    put(value, text.substr(equals + 2, end - equals - 2));
    if (end + 1 == text.size()) return true;
    put(rest, text.substr(end + 2));
    return text[end + 1] == ';';
}

resip::Data encodeCapabilityTags(const orv::vector<RcsCapability>& capabilities) {
    std::map<resip::Data, resip::Data> tags;
    for (const RcsCapability& capability : capabilities) {
        resip::Data name, value, rest;
        const resip::Data featureTag = capability.featureTag.c_str();
        if (!splitFeatureTag(featureTag, &name, &value, &rest) || !fitsContact(featureTag)) {
            std::cerr << "Invalid capability tag '" << capability.featureTag.c_str() << "'\n";
            continue;
        }
        resip::Data& values = tags[name];
        const auto before = listed(values.toString());
        const bool isNew =
            std::find(before.begin(), before.end(), value.toString()) == before.end();
        if (!value.empty() && isNew) values += values.empty() ? value : "," + value;
        if (!rest.empty()) tags[rest];
    }
    resip::Data text;
    for (const auto& [name, value] : tags) {
        text += ";" + name;
        if (!value.empty()) text += "=\"" + value + "\"";
    }
    return text;
}

void addCapabilityTags(const resip::Data& encoded, resip::NameAddr& contact) {
    const resip::NameAddr tags("<sip:tags>" + encoded);
    for (const auto& tag : tags.params()) {
        tag.isFlag ? contact.setFlag(tag.name) : contact.setParam(tag.name, tag.value);
    }
}

orv::vector<RcsCapability> decodeCapabilityTags(
    const resip::ParserContainer<resip::NameAddr>& values) {
    orv::vector<RcsCapability> found;
    for (const resip::NameAddr& value : values) {
        for (const char* featureTag : kFeatureTags) {
            resip::Data name;
            splitFeatureTag(featureTag, &name);
            if (!value.hasParam(name)) continue;
            const std::string announced = value.param(name).toString();
            if (announced.empty()) addKnown(found, name.toString());
            for (const std::string& piece : listed(announced)) {
                addKnown(found, name.toString() + "=\"" + piece + "\"");
            }
        }
        if (!value.hasParam("video")) continue;
        // The tags for video calls differ from those for voice by this parameter alone.
        if (contains(found, capability(kIpVoiceCall))) addOnce(found, capability(kIpVideoCall));
        if (contains(found, capability(kRcsIpVoiceCall))) {
            addOnce(found, capability(kRcsIpVideoCall));
        }
    }
    return found;
}

}  // namespace Orvane::RcsCapabilityDiscovery
