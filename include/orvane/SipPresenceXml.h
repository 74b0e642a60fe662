#pragma once

#include <orvane/SipPresenceDocument.h>

#include <iosfwd>
#include <string>

struct _xmlDoc;
struct _xmlNode;

namespace Orvane {
namespace SipPresence {

/// Writes a whole document (`Presence`), or the element of one of its records: `Tuple`, `Status`,
/// `Contact`, `Note`, `Device`, `Person`, `Activities`, `Moods`, `PlaceIs`, `PlaceType`, `Privacy`,
/// `Relationship`, `ServiceClass`, `Sphere`, `StatusIcon`, `TimeOffset`, `UserInput`; or what they
/// hold: `Activity`, `Mood`, `RelationshipValue`, `AudioIsType`, `VideoIsType`, `TextIsType`,
/// `PrivacyType`, `ServiceClassType`, `SphereType`, and `orv::string` for free words. A value that
/// no document knows is left out, and the log tells of it.
class ORVANE_API XmlEncoder {
public:
    explicit XmlEncoder(std::ostream& out) : mOut(out) {}

    template <typename Record>
    void encode(const Record& record);

private:
    std::ostream& mOut;
};

/// A document as libxml2 reads it. It loads nothing from elsewhere.
class ORVANE_API XmlRoot {
public:
    XmlRoot(const char* buffer, unsigned int length);
    explicit XmlRoot(const std::string& text)
        : XmlRoot(text.data(), static_cast<unsigned int>(text.size())) {}
    ~XmlRoot();
    XmlRoot(const XmlRoot&) = delete;
    XmlRoot& operator=(const XmlRoot&) = delete;

    /// Null when the text is no XML, or made to stop who reads it.
    _xmlNode* root() const;

private:
    _xmlDoc* const mDocument;
};

class ORVANE_API XmlParser {
public:
    /// Reads an element into the record for it, the same ones that XmlEncoder writes. What it does
    /// not know it skips, and keeps all that stands beside it; then it returns false, and the log
    /// says why. An element of another name leaves `record` as it is.
    template <typename Record>
    bool parse(_xmlNode* node, Record& record) const;
};

}  // namespace SipPresence
}  // namespace Orvane
