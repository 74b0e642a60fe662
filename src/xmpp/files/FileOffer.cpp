#include "FileOffer.h"

#include <orvane/XmppFileTransferHandler.h>

#include <charconv>

namespace Orvane::XmppFileTransfer {
namespace {

using Xmpp::Element;

constexpr const char* kNegotiation = "http://jabber.org/protocol/feature-neg";
constexpr const char* kForm = "jabber:x:data";
constexpr const char* kMethod = "stream-method";

struct Way {
    int type;
    const char* label;
    const char* method;
};
constexpr Way kWays[] = {{FileTransferStreamType_InBand, "ibb", kInBand},
                         {FileTransferStreamType_OutOfBand, "oob", "jabber:iq:oob"},
                         {FileTransferStreamType_Socks5, "s5b", kBytestreams}};

int typeOf(const std::string& method) {
    for (const Way& way : kWays) {
        if (way.method == method) return way.type;
    }
    return 0;
}

Element negotiation(const char* formType, Element field) {
    Element form("x", kForm);
    form.set("type", formType).add(std::move(field.set("var", kMethod)));
    Element feature("feature", kNegotiation);
    feature.add(std::move(form));
    return feature;
}

const Element& methodField(const Element& si) {
    static const Element none("");
    for (const Element& field : si.child("feature", kNegotiation).child("x", kForm).children()) {
        if (field.is("field") && field.attribute("var") == kMethod) return field;
    }
    return none;
}

}  // namespace

FileOffer FileOffer::read(const Element& si) {
    const Element& file = si.child("file", kFileProfile);
    if (!file || si.attribute("profile") != kFileProfile) return {};
    FileOffer offer;
    offer.sid = si.attribute("id");
    offer.name = file.attribute("name");
    offer.transferType = file.attribute("transfer-type");
    const std::string& size = file.attribute("size");
    std::from_chars(size.data(), size.data() + size.size(), offer.size);
    for (const Element& option : methodField(si).children()) {
        if (option.is("option")) offer.streamTypes |= typeOf(option.child("value").text());
    }
    return offer;
}

Element FileOffer::write() const {
    Element file("file", kFileProfile);
    file.set("name", name).set("size", std::to_string(size)).set("transfer-type", transferType);
    Element field("field");
    field.set("type", "list-single");
    for (const Way& way : kWays) {
        if (!(streamTypes & way.type)) continue;
        Element option("option");
        option.set("label", way.label).add(Element("value").setText(way.method));
        field.add(std::move(option));
    }
    Element si("si", kStreamInitiation);
    si.set("id", sid).set("profile", kFileProfile);
    si.add(std::move(file)).add(negotiation("form", std::move(field)));
    return si;
}

Element FileOffer::agree(int streamType) {
    Element field("field");
    for (const Way& way : kWays) {
        if (way.type == streamType) field.add(Element("value").setText(way.method));
    }
    Element si("si", kStreamInitiation);
    return si.add(negotiation("submit", std::move(field)));
}

int FileOffer::readAgreed(const Element& si) {
    return typeOf(methodField(si).child("value").text());
}

}  // namespace Orvane::XmppFileTransfer
