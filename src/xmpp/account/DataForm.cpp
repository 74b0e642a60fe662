#include "DataForm.h"

#include <algorithm>
#include <array>

namespace Orvane::XmppAccount {
namespace {

constexpr std::array kFormTypes{"form", "submit", "cancel", "result"};
constexpr std::array kFieldTypes{"boolean",      "fixed",      "hidden",      "jid-multi",
                                 "jid-single",   "list-multi", "list-single", "text-multi",
                                 "text-private", "text-single"};
constexpr int kInvalidForm = 4;
constexpr int kNoFieldType = 10;

template <std::size_t Size>
int indexOf(const std::array<const char*, Size>& names, const std::string& name, int otherwise) {
    const auto entry = std::find(names.begin(), names.end(), name);
    return entry == names.end() ? otherwise : static_cast<int>(entry - names.begin());
}

}  // namespace

XmppDataForm readDataForm(const Xmpp::Element& x) {
    XmppDataForm form;
    form.type = indexOf(kFormTypes, x.attribute("type"), kInvalidForm);
    form.title = x.child("title").text();
    for (const Xmpp::Element& child : x.children()) {
        if (child.is("instructions")) form.instructions.push_back(child.text());
        if (!child.is("field")) continue;
        XmppDataFormField field;
        const std::string& type = child.attribute("type");
        field.type = type.empty() ? kNoFieldType : indexOf(kFieldTypes, type, -1);
        field.name = child.attribute("var");
        field.label = child.attribute("label");
        field.required = static_cast<bool>(child.child("required"));
        for (const Xmpp::Element& value : child.children()) {
            if (value.is("value")) field.values.push_back(value.text());
        }
        form.fields.push_back(field);
    }
    return form;
}

Xmpp::Element submitDataForm(const XmppDataForm& form) {
    Xmpp::Element x("x", kDataForm);
    x.set("type", "submit");
    for (const XmppDataFormField& record : form.fields) {
        Xmpp::Element field("field");
        const auto type = static_cast<std::size_t>(record.type);
        if (type < kFieldTypes.size()) field.set("type", kFieldTypes[type]);
        field.set("var", std::string(record.name));
        for (const orv::string& value : record.values) {
            field.add(Xmpp::Element("value").setText(std::string(value)));
        }
        x.add(std::move(field));
    }
    return x;
}

}  // namespace Orvane::XmppAccount
