#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Orvane::Xmpp {

/// What every stanza may have (RFC 6120, 8.1).
bool isOfStanzas(std::string_view attribute);

/// Cuts tags with very many attributes short before they are parsed: libxml2 compares each with all
/// others. Whoever reads a tag can tell that it was cut, as one more than `most` are left.
class TagTrimmer {
public:
    /// Namespaces count as attributes. Those of stanzas stay wherever they are.
    explicit TagTrimmer(std::size_t most) : mMost(most) {}

    /// The next bytes of the stream, as far as they can be parsed.
    std::string trim(std::string_view bytes);

private:
    enum class Place { Text, Tag, Value, Section };

    void readTag(char character, std::string& kept);
    void beginValue(char quote, std::string& kept);

    const std::size_t mMost;
    Place mPlace = Place::Text;
    std::string mBetween;  ///< of the tag: what has come since the last value
    std::size_t mValues = 0;
    char mQuote = 0;
    bool mKeepsValue = false;
    std::size_t mBrackets = 0;  ///< that the section may end with
};

}  // namespace Orvane::Xmpp
