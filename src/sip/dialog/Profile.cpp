#include "Profile.h"

#include <algorithm>

namespace resip {

std::shared_ptr<UserProfile> UserProfile::anonymousProfile() const {
    auto hidden = clone();
    hidden->mAnonymous = true;
    if (getPrivacyHeaderOnlyForAnonymous()) return hidden;
    hidden->mDefaultFrom = NameAddr("\"Anonymous\" <sip:anonymous@anonymous.invalid>");
    hidden->mPublicGruu = Uri();
    return hidden;
}

void UserProfile::setDigestCredential(Data realm, Data user, Data password, bool isA1) {
    if (!mCredentials) mCredentials.emplace();
    std::erase_if(*mCredentials, [&](const auto& known) { return known.realm == realm; });
    mCredentials->push_back({std::move(realm), std::move(user), std::move(password), isA1});
}

void UserProfile::setImsAuthHeader(const Data& userName, const Data& host) {
    mImsAuthUserName = userName;
    mImsAuthHost = host;
}

MasterProfile::MasterProfile() {
    for (const MethodTypes method : {INVITE, ACK, CANCEL, OPTIONS, BYE}) addSupportedMethod(method);
    addSupportedMimeType(INVITE, Mime("application", "sdp"));
    addSupportedMimeType(OPTIONS, Mime("application", "sdp"));
}

void MasterProfile::addSupportedMethod(MethodTypes method) {
    mMethods.insert(method);
}

void MasterProfile::addSupportedMimeType(MethodTypes method, const Mime& type) {
    auto& types = mMimeTypes[method];
    if (std::find(types.begin(), types.end(), type) == types.end()) types.push_back(type);
}

std::vector<Mime> MasterProfile::supportedMimeTypes(MethodTypes method) const {
    const auto entry = mMimeTypes.find(method);
    return entry == mMimeTypes.end() ? std::vector<Mime>() : entry->second;
}

void MasterProfile::addSupportedOptionTag(const Data& tag, MethodTypes method) {
    auto& tags = mOptionTags[method];
    if (std::find(tags.begin(), tags.end(), tag) == tags.end()) tags.push_back(tag);
}

void MasterProfile::removeSupportedOptionTag(const Data& tag, MethodTypes method) {
    std::erase(mOptionTags[method], tag);
}

std::vector<Data> MasterProfile::supportedOptionTags(MethodTypes method) const {
    std::vector<Data> tags;
    for (const MethodTypes key : {UNKNOWN, method}) {
        const auto entry = mOptionTags.find(key);
        if (entry == mOptionTags.end()) continue;
        for (const Data& tag : entry->second) {
            if (std::find(tags.begin(), tags.end(), tag) == tags.end()) tags.push_back(tag);
        }
    }
    return tags;
}

}  // namespace resip
