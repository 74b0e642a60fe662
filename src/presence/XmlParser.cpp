#include <libxml/parser.h>
#include <orvane/SipPresenceXml.h>

#include <charconv>

#include "EnumMap.h"
#include "PresenceDescription.h"
#include "base/Data.h"
#include "base/Log.h"
#include "base/LogSubsystem.h"
#include "base/Xml.h"

namespace Orvane {
namespace SipPresence {
namespace {

std::string_view withoutPrefix(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

/// Where an element stands: "ROOT.presence.tuple.status".
std::string pathOf(const XmlElement& element) {
    const XmlElement parent = element.parent();
    return (parent ? pathOf(parent) : "ROOT") + "." + std::string(element.name());
}

/// Reads one element, by local names alone. The description is gone through once for the element
/// itself, and once for each child, which goes to the first field that wants it.
class Reader {
public:
    template <typename Record>
    using Ref = Record&;

    /// `isClean` becomes false when anything is skipped.
    Reader(const XmlElement& element, bool& isClean) : mElement(element), mIsClean(isClean) {}

    /// False when the element lacks what makes it one.
    template <typename Record>
    bool read(Record& record) {
        describe(*this, record);
        for (mChild = mElement.child(); mChild; mChild = mChild.next()) {
            mChildName = mChild.name();
            mIsTaken = false;
            describe(*this, record);
            if (!mIsTaken) {
                report(mChild,
                       "Unrecognized child of '" + std::string(mElement.name()) + "' element");
            }
        }
        return mIsValid;
    }

    /// The element itself is a value.
    template <typename T>
    bool readValue(T& value) {
        mChild = mElement;
        mChildName = mElement.name();
        return takeValue(value);
    }

    // ---- The description's words

    void attribute(std::string_view name, orv::string& value) {
        if (mChild) return;
        if (!mElement.hasAttribute(name)) {
            report(mElement, "Missing required property " + std::string(name));
        }
        value = mElement.attribute(name);
    }
    template <typename T>
    void attribute(std::string_view name, Optional<T>& value) {
        name = withoutPrefix(name);
        if (mChild || !mElement.hasAttribute(name)) return;
        value.present = true;
        take(mElement.attribute(name), value.value);
    }

    template <typename T>
    void text(T& value) {
        if (mChild) return;
        const std::string text = mElement.text();
        mIsValid = take(text, value);
        if (mIsValid) return;
        const std::string kind = std::is_same_v<T, BasicStatus> ? "basic status" : "active/idle";
        report(mElement, "Invalid " + kind + " value '" + text + "'");
    }

    void children() {}

    template <typename T>
    void child(std::string_view name, Optional<T>& optional) {
        // A text counts again, an element does not.
        constexpr bool isText = std::is_same_v<T, orv::string>;
        if (!isWanted(name) || (!isText && optional.present)) return;
        T value{};
        if (!takeChild(name, value)) return;
        optional.present = true;
        optional.value = std::move(value);
    }
    template <typename T>
    void child(std::string_view name, T& value) {
        takeChild(name, value);
    }
    template <typename T>
    void child(Optional<T>& optional) {
        child(kElement<T>, optional);
    }
    template <typename Record>
    void child(Record& record) {
        child(kElement<Record>, record);
    }
    template <typename Record>
    void each(orv::vector<Record>& records, std::string_view name = kElement<Record>) {
        if (!isWanted(name)) return;
        Record record;
        if (takeChild(name, record)) records.push_back(std::move(record));
    }
    void notes(orv::vector<Note>& notes, std::string_view = {}) { each(notes); }

    template <typename T>
    void values(orv::vector<T>& values) {
        if (!mChild || mIsTaken) return;
        T value{};
        if (takeValue(value)) values.push_back(std::move(value));
    }
    template <typename T>
    void value(Optional<T>& optional) {
        if (!optional.present) optional.present = takeValue(optional.value);
    }
    /// One that has to be there.
    template <typename T>
    void value(T& value) {
        if (!mChild) {
            mIsValid = false;
        } else if (!mIsValid) {
            mIsValid = takeValue(value);
        }
    }

    template <typename T>
    void onlyRead(std::string_view name, Optional<T>& optional) {
        child(name, optional);
    }
    template <typename T>
    void onlyReadInside(std::string_view name, Optional<T>& optional) {
        if (!isWanted(name) || optional.present) return;
        const XmlElement inner = mChild.child(withoutPrefix(kElement<T>));
        if (inner) mIsTaken = optional.present = Reader(inner, mIsClean).read(optional.value);
    }

private:
    bool isWanted(std::string_view name) const {
        return mChild && !mIsTaken && mChildName == withoutPrefix(name);
    }
    template <typename T>
    bool takeChild(std::string_view name, T& value) {
        if (!isWanted(name)) return false;
        if constexpr (std::is_same_v<T, orv::string>) {
            value = mChild.text();
            return mIsTaken = !value.empty();
        } else {
            return mIsTaken = Reader(mChild, mIsClean).read(value);
        }
    }
    /// An element that is a word of an enumeration.
    template <typename T>
    bool takeValue(T& value) {
        if (!mChild || mIsTaken) return false;
        if constexpr (std::is_enum_v<T>) {
            mIsTaken = take(mChildName, value);
        } else if (takeValue(value.value)) {
            Reader(mChild, mIsClean).read(value.other);
        }
        return mIsTaken;
    }

    static bool take(const std::string& text, orv::string& value) {
        value = text;
        return true;
    }
    static bool take(const std::string& text, std::int32_t& value) {
        value = resip::Data(text).toInt();
        return true;
    }
    static bool take(const std::string& text, std::uint32_t& value) {
        value = resip::Data(text).toUInt32();
        return true;
    }
    /// Whatever the process's language.
    static bool take(const std::string& text, float& value) {
        const char* const start =
            text.data() + std::min(text.find_first_not_of(" \t\r\n+"), text.size());
        std::from_chars(start, text.data() + text.size(), value);
        return true;
    }
    template <typename Enum>
    requires std::is_enum_v<Enum>
    static bool take(std::string_view text, Enum& value) {
        const auto known = EnumMap<Enum>::find(text);
        if (known) value = *known;
        return known.has_value();
    }

    void report(const XmlElement& where, const std::string& what) {
        mIsClean = false;
        LOG_AT(Warning, LogSubsystem::SIP_PRESENCE,
               "XML Presence - ERROR @" << pathOf(where) << ": " << what);
    }

    const XmlElement mElement;
    bool& mIsClean;
    XmlElement mChild;  ///< none: the element itself is being read
    std::string_view mChildName;
    bool mIsTaken = false;
    bool mIsValid = true;
};

}  // namespace

XmlRoot::XmlRoot(const char* buffer, unsigned int length)
    : mDocument(XmlDocument::parse({buffer, length}).release()) {}

XmlRoot::~XmlRoot() {
    xmlFreeDoc(mDocument);
}

_xmlNode* XmlRoot::root() const {
    return mDocument ? xmlDocGetRootElement(mDocument) : nullptr;
}

template <typename Record>
bool XmlParser::parse(_xmlNode* node, Record& record) const {
    const XmlElement element(node);
    bool isClean = true;
    Reader reader(element, isClean);
    if constexpr (kElement<Record>.empty()) {
        return reader.readValue(record) && isClean;
    } else if (element.name() != withoutPrefix(kElement<Record>) || !reader.read(record)) {
        return false;
    } else if constexpr (std::is_same_v<Record, orv::string>) {
        return !record.empty();
    } else {
        return isClean;
    }
}

// NOLINTNEXTLINE(bugprone-macro-parentheses): a type
#define INSTANTIATE(Record) \
    template ORVANE_API bool XmlParser::parse(_xmlNode*, std::add_lvalue_reference_t<Record>) const;
PRESENCE_RECORDS(INSTANTIATE)

}  // namespace SipPresence
}  // namespace Orvane
