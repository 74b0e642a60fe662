/*
 * Keeps the session-wide connection and attributes in one shared block that is replaced, not
 * edited, on each change.
 */
#include "SdpSession.h"

namespace resip {

void SdpSession::setDefaults(SdpSessionDefaults defaults) {
    mDefaults = std::make_shared<const SdpSessionDefaults>(std::move(defaults));
    // Media inside follow the new block; copies taken out still hold the old one.
    for (SdpMedium& medium : mMedia) medium.mDefaults = mDefaults;
}

void SdpSession::setConnection(SdpConnection connection) {
    setDefaults({std::move(connection), attributes()});
}

void SdpSession::addAttribute(std::string_view name, std::string_view value) {
    SdpSessionDefaults defaults = *mDefaults;
    defaults.attributes.add(name, value);
    setDefaults(std::move(defaults));
}

void SdpSession::clearAttribute(std::string_view name) {
    SdpSessionDefaults defaults = *mDefaults;
    defaults.attributes.clear(name);
    setDefaults(std::move(defaults));
}

SdpMedium& SdpSession::addMedium(SdpMedium medium) {
    // A medium from another session loses that session's defaults here.
    medium.mDefaults = mDefaults;
    return mMedia.emplace_back(std::move(medium));
}

}  // namespace resip
