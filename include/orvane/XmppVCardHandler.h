/*
 * Holds what a vCard says of a person, and the callbacks that bring it to the application.
 * XmppVCardDetail gathers the parts, with lists for those that may occur more than once. A card
 * arrives in onVCardFetched, and onVCardOperationResult tells how a fetch or store ended. The
 * events repeat account and handle, so one handler object can tell several accounts apart.
 */
#pragma once

#include <orvane/XmppAccountHandler.h>

namespace Orvane {
namespace XmppVCard {

using XmppAccount::XmppAccountHandle;
using XmppVCardHandle = unsigned int;

// The flags do not exclude each other: a preferred address at work has both `work` and `pref`.
struct XmppVCardEmail {
    orv::string userid;
    bool home = false, work = false, internet = false, pref = false, x400 = false;
};

struct XmppVCardTelephone {
    orv::string number;
    bool home = false, work = false, voice = false, fax = false, pager = false, msg = false,
         cell = false, video = false, bbs = false, modem = false, isdn = false, pcs = false,
         pref = false;
};

struct XmppVCardAddress {
    orv::string pobox, extadd, street, locality, region, pcode, ctry;
    bool home = false, work = false, postal = false, parcel = false, pref = false, dom = false,
         intl = false;
};

// An address as the lines to print on an envelope; XmppVCardAddress has it split into fields.
struct XmppVCardLabel {
    orv::vector<orv::string> lines;
    bool home = false, work = false, postal = false, parcel = false, pref = false, dom = false,
         intl = false;
};

struct XmppVCardName {
    orv::string family, given, middle, prefix, suffix;
};

// Kept as text, so an empty string can be told from a place at 0 degrees.
struct XmppVCardGeo {
    orv::string latitude, longitude;
};

struct XmppVCardOrganization {
    orv::string name;
    orv::vector<orv::string> units;
};

struct XmppVCardPhoto {
    orv::string extval;  ///< where the picture is, if not here
    // The bytes of the picture itself, not Base64; `hash` is taken over exactly these.
    orv::vector<unsigned char> binval;
    orv::string type;  ///< "image/png"
    /// SHA-1 of `binval`, in lower-case digits. Whoever stores a card fills it in as well: it tells
    /// contacts that the photo is new.
    orv::string hash;
};

// XmppVCardManager::storeVCard replaces the whole card. To change one field, start from the
// fetched detail, or the fields left empty here are lost.
struct XmppVCardDetail {
    orv::vector<XmppVCardEmail> emailList;
    orv::vector<XmppVCardTelephone> telephoneList;
    orv::vector<XmppVCardAddress> addressList;
    orv::vector<XmppVCardLabel> labelList;
    XmppVCardName name;
    XmppVCardGeo geo;
    XmppVCardOrganization organization;
    XmppVCardPhoto photo;
    XmppVCardPhoto logo;
    // The values skip 3, so do not use them as an index into a table of four.
    int classification = 0;  ///< 0 none, 1 public, 2 private, 4 confidential
    orv::string formattedname;
    orv::string nickname;
    orv::string url;
    orv::string birthday;
    orv::string jid;
    orv::string title;
    orv::string role;
    orv::string note;
    orv::string desc;
    orv::string mailer;
    orv::string timezone;
    orv::string product;
    orv::string revision;
    orv::string sortstring;
    orv::string phonetic;
    orv::string orvmeet;
    orv::string orvtalk;
    bool orvtalk_pref = false;
    orv::string uid;
};

struct VCardFetchedEvent {
    XmppAccountHandle account = 0;
    XmppVCardHandle handle = 0;
    orv::string jid;
    XmppVCardDetail detail;
};

// A default-made event reads as a fetch with result 0, yet `success` is false: whoever fills one
// sets all three.
struct VCardOperationResultEvent {
    XmppAccountHandle account = 0;
    XmppVCardHandle handle = 0;
    orv::string jid;
    int type = 0;    ///< 0 fetch, 1 store
    int result = 0;  ///< 0, or what went wrong
    bool success = false;
    int resultCode = 0;
    orv::string resultStr;
    int xmppErrorCode = 0;
    orv::string xmppErrorStr;
};

// XmppRoster has an ErrorEvent too, without account and handle; qualify the name where both
// namespaces are open.
struct ErrorEvent {
    XmppAccountHandle account = 0;
    XmppVCardHandle handle = 0;
    orv::string errorText;
};

// The defaults return 0 and drop the event, so without an override of onVCardOperationResult a
// failed store goes unnoticed there.
class ORVANE_API XmppVCardHandler {
public:
    virtual int onVCardFetched(XmppVCardHandle, const VCardFetchedEvent&) { return 0; }
    virtual int onVCardOperationResult(XmppVCardHandle, const VCardOperationResultEvent&) {
        return 0;
    }
    virtual int onError(XmppVCardHandle, const ErrorEvent&) { return 0; }
    virtual ~XmppVCardHandler() = default;
};

}  // namespace XmppVCard
}  // namespace Orvane
