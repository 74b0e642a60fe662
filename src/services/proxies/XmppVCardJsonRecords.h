#pragma once

#include <orvane/XmppVCardManagerJsonProxy.h>

#include "base/json/ReadMember.h"
#include "base/json/WriteMember.h"

// What cards say to and hear from another phone.
namespace Orvane {
namespace XmppVCard {

RECORD(XmppVCardEmail) {
    FIELDS(userid, home, work, internet, pref, x400);
}
RECORD(XmppVCardTelephone) {
    FIELDS(number, home, work, voice, fax, pager, msg, cell, video, bbs, modem, isdn, pcs, pref);
}
RECORD(XmppVCardAddress) {
    FIELDS(pobox, extadd, street, locality, region, pcode, ctry, home, work, postal, parcel, pref,
           dom, intl);
}
RECORD(XmppVCardLabel) {
    FIELDS(lines, home, work, postal, parcel, pref, dom, intl);
}
RECORD(XmppVCardName) {
    FIELDS(family, given, middle, prefix, suffix);
}
RECORD(XmppVCardGeo) {
    FIELDS(latitude, longitude);
}
RECORD(XmppVCardOrganization) {
    FIELDS(name, units);
}
RECORD(XmppVCardPhoto) {
    FIELDS(extval, binval, type, hash);
}
RECORD(XmppVCardDetail) {
    FIELDS(emailList, telephoneList, addressList, labelList, name, geo, organization, photo, logo,
           classification, formattedname, nickname, url, birthday, jid, title, role, note, desc,
           mailer, timezone, product, revision, sortstring, phonetic, orvmeet, orvtalk,
           orvtalk_pref, uid);
}

RECORD(VCardFetchedEvent) {
    FIELDS(account, handle, jid, detail);
}
RECORD(VCardOperationResultEvent) {
    FIELDS(account, handle, jid, type, result, success, resultCode, resultStr, xmppErrorCode,
           xmppErrorStr);
}
RECORD(ErrorEvent) {
    FIELDS(account, handle, errorText);
}
RECORD(XmppVCardStatus) {
    FIELDS(detail, fetchResult, storeResult);
}
RECORD(XmppVCardState) {
    FIELDS(vcard, account, jid, state);
}
RECORD(JsonProxyVCardStateEvent) {
    FIELDS(states);
}

/// The bytes of a picture are numbers from -128 to 127; servers may also send 0 to 255.
struct PhotoOnTheWire {
    orv::string extval;
    orv::vector<int> binval;
    orv::string type;
    orv::string hash;
};
RECORD(PhotoOnTheWire) {
    FIELDS(extval, binval, type, hash);
}

}  // namespace XmppVCard

namespace Json {

template <>
inline void Read(const rapidjson::Value& value, XmppVCard::XmppVCardPhoto& photo) {
    XmppVCard::PhotoOnTheWire wire;
    Read(value, wire);
    photo = {wire.extval, {}, wire.type, wire.hash};
    photo.binval.reserve(wire.binval.size());
    for (const int byte : wire.binval) photo.binval.push_back(static_cast<unsigned char>(byte));
}
template <>
inline void Write(CommandWriter& writer, const XmppVCard::XmppVCardPhoto& photo) {
    XmppVCard::PhotoOnTheWire wire{photo.extval, {}, photo.type, photo.hash};
    wire.binval.reserve(photo.binval.size());
    for (const unsigned char byte : photo.binval) {
        wire.binval.push_back(static_cast<signed char>(byte));
    }
    Write(writer, wire);
}

}  // namespace Json
}  // namespace Orvane
