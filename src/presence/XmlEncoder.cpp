#include <orvane/SipPresenceXml.h>

#include <charconv>
#include <ostream>

#include "EnumMap.h"
#include "PresenceDescription.h"
#include "base/Log.h"
#include "base/LogSubsystem.h"
#include "base/Xml.h"

namespace Orvane {
namespace SipPresence {
namespace {

/// Writes one element. A container has each of its children on a line of its own.
class Writer {
public:
    template <typename Record>
    using Ref = const Record&;

    explicit Writer(std::ostream& out) : mOut(out) {}

    template <typename Record>
    void element(std::string_view name, const Record& record, std::string_view declarations = {}) {
        mOut << '<' << name << declarations;
        describe(*this, record);
        mOut << "</" << name << '>';
    }

    // ---- The description's words

    void attribute(std::string_view name, const orv::string& value) {
        mOut << ' ' << name << "=\"" << escapeXml(value.view()) << '"';
    }
    void attribute(std::string_view name, const Optional<orv::string>& value) {
        if (value.present) attribute(name, value.value);
    }
    template <typename Number>
    void attribute(std::string_view name, const Optional<Number>& value) {
        if (value.present) mOut << ' ' << name << "=\"" << textOf(value.value) << '"';
    }

    void text(const orv::string& text) { mOut << '>' << escapeXml(text.view()); }
    void text(std::int32_t number) { mOut << '>' << textOf(number); }
    template <typename Enum>
    requires std::is_enum_v<Enum>
    void text(const Enum& value) { mOut << '>' << nameOf(value); }

    void children() { mOut << ">\n"; }

    template <typename Record>
    void child(std::string_view name, const Record& record) {
        element(name, record);
        mOut << '\n';
    }
    template <typename T>
    void child(std::string_view name, const Optional<T>& optional) {
        if (optional.present) child(name, optional.value);
    }
    template <typename T>
    void child(const Optional<T>& optional) {
        child(kElement<T>, optional);
    }
    template <typename Record>
    void child(const Record& record) {
        child(kElement<Record>, record);
    }
    template <typename Record>
    void each(const orv::vector<Record>& records) {
        for (const Record& record : records) child(record);
    }

    void notes(const orv::vector<Note>& notes, std::string_view name = {}) {
        for (const Note& note : notes) child(name.empty() ? noteName(note) : name, note);
    }
    static std::string_view noteName(const Note& note) {
        if (!note.namespacePrefix.present) return "note";
        return note.namespacePrefix.value == "dm"     ? "dm:note"
               : note.namespacePrefix.value == "rpid" ? "rpid:note"
                                                      : "note";
    }

    template <typename T>
    void values(const orv::vector<T>& values) {
        for (const T& one : values) value(one);
    }
    template <typename T>
    void value(const Optional<T>& optional) {
        if (optional.present) value(optional.value);
    }
    template <typename T>
    void value(const T& value) {
        word(value);
        mOut << '\n';
    }
    /// The same without the end of the line.
    template <typename T>
    void word(const T& value) {
        if constexpr (std::is_enum_v<T>) {
            const std::string_view name = nameOf(value);
            if (!name.empty()) mOut << "<rpid:" << name << "/>";
        } else if (value.value == EnumMap<decltype(value.value)>::find("other")) {
            element("rpid:other", value.other);
        } else {
            word(value.value);
        }
    }

    template <typename T>
    void onlyRead(std::string_view, const T&) {}
    template <typename T>
    void onlyReadInside(std::string_view, const T&) {}

private:
    /// Whatever the process's language.
    template <typename Number>
    static std::string textOf(Number number) {
        char text[32];
        if constexpr (std::is_floating_point_v<Number>) {
            constexpr int kDigits = 6;
            const auto end = std::to_chars(std::begin(text), std::end(text), number,
                                           std::chars_format::general, kDigits);
            return {text, end.ptr};
        } else {
            return {text, std::to_chars(std::begin(text), std::end(text), number).ptr};
        }
    }
    template <typename Enum>
    static std::string_view nameOf(Enum value) {
        const std::string_view name = EnumMap<Enum>::findKey(value);
        if (name.empty()) {
            LOG_AT(Err, LogSubsystem::SIP_PRESENCE, "XML Presence - ERROR: " << complaint(value));
        }
        return name;
    }
    template <typename Enum>
    static std::string complaint(Enum value) {
        return "No key found in map for enum value " + std::to_string(int(value));
    }
    static std::string complaint(BasicStatus value) {
        return "Invalid value of status.basic '" + std::to_string(int(value)) + "'";
    }
    static std::string complaint(ActiveIdle) { return "Invalid active/idle value for user-input"; }

    std::ostream& mOut;
};

}  // namespace

template <typename Record>
void XmlEncoder::encode(const Record& record) {
    Writer writer(mOut);
    if constexpr (std::is_same_v<Record, Presence>) {
        mOut << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
        writer.element(kElement<Presence>, record,
                       " xmlns=\"urn:ietf:params:xml:ns:pidf\"\n"
                       " xmlns:dm=\"urn:ietf:params:xml:ns:pidf:data-model\"\n"
                       " xmlns:rpid=\"urn:ietf:params:xml:ns:pidf:rpid\"\n");
    } else if constexpr (std::is_same_v<Record, Note>) {
        writer.element(Writer::noteName(record), record);
    } else if constexpr (kElement<Record>.empty()) {
        writer.word(record);
    } else {
        writer.element(kElement<Record>, record);
    }
}

#define INSTANTIATE(Record) template ORVANE_API void XmlEncoder::encode(const Record&);
PRESENCE_RECORDS(INSTANTIATE)

}  // namespace SipPresence
}  // namespace Orvane
