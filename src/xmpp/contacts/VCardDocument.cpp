/*
 * Turns a contact's card into vcard-temp XML and back. Tables pair element names with members of a
 * record, and the same table serves both directions, so a new row is written and read without
 * further code. writeVCard() goes through the record, using the tables for plain texts and flags
 * and code of its own for pictures, lists and nested entries. readVCard() first fetches the plain
 * texts by name, then hands each child to readEntry(), which fills what has a structure or may
 * occur several times.
 */
#include "VCardDocument.h"

#include <openssl/sha.h>

#include "base/Data.h"

namespace Orvane::XmppVCard {
namespace {

using Xmpp::Element;

// Which element carries which field, in the order in which they are written.
template <typename Record>
struct Text {
    const char* name;
    // A pointer to a member, so that the loops below can reach the field in whichever record they
    // are given.
    orv::string Record::*field;
};
template <typename Record>
struct Flag {
    const char* name;
    bool Record::*field;
};

constexpr Text<XmppVCardDetail> kTexts[] = {
    {"FN", &XmppVCardDetail::formattedname},
    {"NICKNAME", &XmppVCardDetail::nickname},
    {"URL", &XmppVCardDetail::url},
    {"BDAY", &XmppVCardDetail::birthday},
    {"JABBERID", &XmppVCardDetail::jid},
    {"TITLE", &XmppVCardDetail::title},
    {"ROLE", &XmppVCardDetail::role},
    {"NOTE", &XmppVCardDetail::note},
    {"DESC", &XmppVCardDetail::desc},
    {"MAILER", &XmppVCardDetail::mailer},
    {"TZ", &XmppVCardDetail::timezone},
    {"REV", &XmppVCardDetail::revision},
    {"SORT-STRING", &XmppVCardDetail::sortstring},
    {"X-ORVMEET", &XmppVCardDetail::orvmeet},
    {"UID", &XmppVCardDetail::uid},
};
constexpr Text<XmppVCardName> kName[] = {
    {"FAMILY", &XmppVCardName::family}, {"GIVEN", &XmppVCardName::given},
    {"MIDDLE", &XmppVCardName::middle}, {"PREFIX", &XmppVCardName::prefix},
    {"SUFFIX", &XmppVCardName::suffix},
};
constexpr Text<XmppVCardGeo> kGeo[] = {
    {"LAT", &XmppVCardGeo::latitude},
    {"LON", &XmppVCardGeo::longitude},
};
constexpr Text<XmppVCardAddress> kAddress[] = {
    {"POBOX", &XmppVCardAddress::pobox},   {"EXTADD", &XmppVCardAddress::extadd},
    {"STREET", &XmppVCardAddress::street}, {"LOCALITY", &XmppVCardAddress::locality},
    {"REGION", &XmppVCardAddress::region}, {"PCODE", &XmppVCardAddress::pcode},
    {"CTRY", &XmppVCardAddress::ctry},
};

// A flag has no text: the element being there means true, its absence false.
constexpr Flag<XmppVCardEmail> kEmailFlags[] = {
    {"INTERNET", &XmppVCardEmail::internet}, {"WORK", &XmppVCardEmail::work},
    {"HOME", &XmppVCardEmail::home},         {"X400", &XmppVCardEmail::x400},
    {"PREF", &XmppVCardEmail::pref},
};
constexpr Flag<XmppVCardAddress> kAddressFlags[] = {
    {"POSTAL", &XmppVCardAddress::postal}, {"PARCEL", &XmppVCardAddress::parcel},
    {"HOME", &XmppVCardAddress::home},     {"WORK", &XmppVCardAddress::work},
    {"PREF", &XmppVCardAddress::pref},     {"DOM", &XmppVCardAddress::dom},
    {"INTL", &XmppVCardAddress::intl},
};
constexpr Flag<XmppVCardTelephone> kTelephoneFlags[] = {
    {"HOME", &XmppVCardTelephone::home},   {"WORK", &XmppVCardTelephone::work},
    {"VOICE", &XmppVCardTelephone::voice}, {"FAX", &XmppVCardTelephone::fax},
    {"PAGER", &XmppVCardTelephone::pager}, {"MSG", &XmppVCardTelephone::msg},
    {"CELL", &XmppVCardTelephone::cell},   {"VIDEO", &XmppVCardTelephone::video},
    {"BBS", &XmppVCardTelephone::bbs},     {"MODEM", &XmppVCardTelephone::modem},
    {"ISDN", &XmppVCardTelephone::isdn},   {"PCS", &XmppVCardTelephone::pcs},
    {"PREF", &XmppVCardTelephone::pref},
};
constexpr Flag<XmppVCardLabel> kLabelFlags[] = {
    {"HOME", &XmppVCardLabel::home},     {"WORK", &XmppVCardLabel::work},
    {"POSTAL", &XmppVCardLabel::postal}, {"PARCEL", &XmppVCardLabel::parcel},
    {"DOM", &XmppVCardLabel::dom},       {"INTL", &XmppVCardLabel::intl},
    {"PREF", &XmppVCardLabel::pref},
};

// ---- Writing

Element textElement(const char* name, const orv::string& text) {
    return Element(name).setText(std::string(text.view()));
}
void addText(Element& to, const char* name, const orv::string& text) {
    if (!text.empty()) to.add(textElement(name, text));
}
// Record ties a table to its own type, so kGeo with an address does not compile, and Text or Flag
// picks the overload.
template <typename Record, std::size_t N>
void write(Element& to, const Record& record, const Text<Record> (&texts)[N]) {
    for (const auto& text : texts) addText(to, text.name, record.*text.field);
}
template <typename Record, std::size_t N>
void write(Element& to, const Record& record, const Flag<Record> (&flags)[N]) {
    for (const auto& flag : flags) {
        if (record.*flag.field) to.add(Element(flag.name));
    }
}
/// Domestic goes before international.
template <typename Record>
Record withOneReach(Record record) {
    // With both set, true && !true leaves intl false; alone it stays true. The record is a copy,
    // so a caller's own keeps both.
    record.intl = record.intl && !record.dom;
    return record;
}

void writePicture(Element& card, const char* name, const XmppVCardPhoto& picture) {
    Element element(name);
    // Bytes go before a link, but need a type with them; without one the link is tried. With
    // neither, no element is added at all.
    if (!picture.binval.empty() && !picture.type.empty()) {
        const resip::Data bytes(reinterpret_cast<const char*>(picture.binval.begin()),
                                picture.binval.size());
        element.add(textElement("TYPE", picture.type));
        element.add(Element("BINVAL").setText(bytes.toBase64().c_str()));
    } else if (!picture.extval.empty()) {
        element.add(textElement("EXTVAL", picture.extval));
    } else {
        return;
    }
    card.add(std::move(element));
}

// ---- Reading

template <typename Record, std::size_t N>
void read(const Element& from, Record& record, const Text<Record> (&texts)[N]) {
    for (const auto& text : texts) {
        // A missing element leaves the field as it was, while one that is there but empty sets it
        // to empty.
        if (const Element& child = from.child(text.name)) record.*text.field = child.text();
    }
}
template <typename Record, std::size_t N>
void read(const Element& from, Record& record, const Flag<Record> (&flags)[N]) {
    for (const auto& flag : flags) record.*flag.field = static_cast<bool>(from.child(flag.name));
}

XmppVCardPhoto readPicture(const Element& element) {
    XmppVCardPhoto picture;
    picture.extval = element.child("EXTVAL").text();
    // A link wins here, and the picture then has no bytes, type or hash, even if BINVAL is there
    // too.
    if (!picture.extval.empty()) return picture;
    std::string text = element.child("BINVAL").text();
    // Base64 in a card is often broken into lines; the decoder gets it in one piece.
    std::erase_if(text, [](char c) { return c == '\n' || c == '\r' || c == ' ' || c == '\t'; });
    const resip::Data bytes = resip::Data(std::move(text)).fromBase64();
    // Bytes without a type are dropped, as writePicture() would not send them either.
    if (bytes.empty() || element.child("TYPE").text().empty()) return picture;
    picture.type = element.child("TYPE").text();
    const auto* const begin = reinterpret_cast<const unsigned char*>(bytes.data());
    picture.binval.insert(picture.binval.begin(), begin, begin + bytes.size());
    unsigned char digest[SHA_DIGEST_LENGTH];
    SHA1(begin, bytes.size(), digest);
    // SHA-1 of the decoded bytes, 20 of them written as 40 hex digits. Presence announces avatars
    // by the same sort of hash (XEP-0153), so the two can be compared.
    picture.hash = resip::Data(reinterpret_cast<const char*>(digest), sizeof digest).hex().c_str();
    return picture;
}

// Called once for each child, in the order of the document. An entry with a list adds to it, a
// picture that comes twice keeps the last, and an element that fits no branch is ignored.
void readEntry(const Element& element, XmppVCardDetail& detail) {
    if (element.is("N")) {
        read(element, detail.name, kName);
    } else if (element.is("PHOTO")) {
        detail.photo = readPicture(element);
    } else if (element.is("LOGO")) {
        detail.logo = readPicture(element);
    } else if (element.is("EMAIL") && element.child("USERID")) {
        // An EMAIL without USERID comes to no branch and leaves no entry; TEL asks for NUMBER in
        // the same way.
        XmppVCardEmail email;
        email.userid = element.child("USERID").text();
        read(element, email, kEmailFlags);
        detail.emailList.push_back(email);
    } else if (element.is("ADR")) {
        XmppVCardAddress address;
        read(element, address, kAddress);
        read(element, address, kAddressFlags);
        detail.addressList.push_back(withOneReach(address));
    } else if (element.is("TEL") && element.child("NUMBER")) {
        XmppVCardTelephone telephone;
        telephone.number = element.child("NUMBER").text();
        read(element, telephone, kTelephoneFlags);
        detail.telephoneList.push_back(telephone);
    } else if (element.is("LABEL")) {
        XmppVCardLabel label;
        for (const Element& line : element.children()) {
            // Read by a loop and not by name, since a label has a LINE for each of its lines and
            // their order counts.
            if (line.is("LINE")) label.lines.push_back(line.text());
        }
        read(element, label, kLabelFlags);
        detail.labelList.push_back(withOneReach(label));
    } else if (element.is("GEO")) {
        read(element, detail.geo, kGeo);
    } else if (element.is("ORG")) {
        for (const Element& part : element.children()) {
            // A second ORGNAME replaces the first; units add up in order.
            if (part.is("ORGNAME")) detail.organization.name = part.text();
            if (part.is("ORGUNIT")) detail.organization.units.push_back(part.text());
        }
    } else if (element.is("SOUND")) {
        if (const Element& text = element.child("PHONETIC")) detail.phonetic = text.text();
    } else if (element.is("X-ORVTALK")) {
        // Just the flag; readVCard() has taken the text of this element by then.
        detail.orvtalk_pref = static_cast<bool>(element.child("PREF"));
    } else if (element.is("CLASS")) {
        // The first match counts, so PRIVATE next to PUBLIC gives 2. The numbers have to match
        // those in writeVCard(); with none of the three the field keeps its value.
        if (element.child("PRIVATE")) {
            detail.classification = 2;
        } else if (element.child("PUBLIC")) {
            detail.classification = 1;
        } else if (element.child("CONFIDENTIAL")) {
            detail.classification = 4;
        }
    }
}

}  // namespace

Element writeVCard(const XmppVCardDetail& detail) {
    Element card("vCard", "vcard-temp");
    card.set("version", "3.0");
    write(card, detail, kTexts);
    Element name("N");
    write(name, detail.name, kName);
    // Added even when no part of the name is set, unlike the entries below.
    card.add(std::move(name));
    writePicture(card, "PHOTO", detail.photo);
    writePicture(card, "LOGO", detail.logo);
    for (const XmppVCardEmail& email : detail.emailList) {
        if (email.userid.empty()) continue;
        Element element("EMAIL");
        write(element, email, kEmailFlags);
        // add() gives back the element itself, so the whole EMAIL moves into the card, not just
        // its last child.
        card.add(std::move(element.add(textElement("USERID", email.userid))));
    }
    for (const XmppVCardAddress& address : detail.addressList) {
        // Built just to see whether there is any text: an address with nothing but home set has no
        // child here and is left out. Testing the real element would not do, as its flags are
        // children too.
        Element texts("ADR");
        write(texts, address, kAddress);
        if (texts.children().empty()) continue;
        Element element("ADR");
        write(element, withOneReach(address), kAddressFlags);
        write(element, address, kAddress);
        card.add(std::move(element));
    }
    for (const XmppVCardTelephone& telephone : detail.telephoneList) {
        if (telephone.number.empty()) continue;
        Element element("TEL");
        element.add(textElement("NUMBER", telephone.number));
        write(element, telephone, kTelephoneFlags);
        card.add(std::move(element));
    }
    for (const XmppVCardLabel& label : detail.labelList) {
        if (label.lines.empty()) continue;
        Element element("LABEL");
        write(element, withOneReach(label), kLabelFlags);
        for (const orv::string& line : label.lines) element.add(textElement("LINE", line));
        card.add(std::move(element));
    }
    // Half a position is no position, so both numbers are needed.
    if (!detail.geo.latitude.empty() && !detail.geo.longitude.empty()) {
        Element geo("GEO");
        write(geo, detail.geo, kGeo);
        card.add(std::move(geo));
    }
    // Units go out just with a name to belong to; without it they are left out.
    if (!detail.organization.name.empty()) {
        Element organization("ORG");
        organization.add(textElement("ORGNAME", detail.organization.name));
        for (const orv::string& unit : detail.organization.units) {
            organization.add(textElement("ORGUNIT", unit));
        }
        card.add(std::move(organization));
    }
    if (!detail.phonetic.empty()) {
        card.add(std::move(Element("SOUND").add(textElement("PHONETIC", detail.phonetic))));
    }
    if (!detail.orvtalk.empty()) {
        // PREF becomes a child beside the text, and without a text it is not sent.
        Element talk = textElement("X-ORVTALK", detail.orvtalk);
        if (detail.orvtalk_pref) talk.add(Element("PREF"));
        card.add(std::move(talk));
    }
    // 0 stands for no class. The values are compared whole, not as bits.
    if (detail.classification) {
        Element classification("CLASS");
        if (detail.classification == 1) classification.add(Element("PUBLIC"));
        if (detail.classification == 2) classification.add(Element("PRIVATE"));
        if (detail.classification == 4) classification.add(Element("CONFIDENTIAL"));
        card.add(std::move(classification));
    }
    return card;
}

XmppVCardDetail readVCard(const Element& card) {
    XmppVCardDetail detail;
    // Returns before the product gets its default, so an empty card stays empty throughout.
    if (card.children().empty()) return detail;
    read(card, detail, kTexts);
    const Element& product = card.child("PRODID");
    detail.product = product ? product.text() : "orvane";
    detail.orvtalk = card.child("X-ORVTALK").text();
    for (const Element& element : card.children()) readEntry(element, detail);
    return detail;
}

}  // namespace Orvane::XmppVCard
