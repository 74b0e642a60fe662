#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Element.h"

namespace Orvane::Xmpp {

/// Cuts a stream of XML into its elements, as RFC 6120 allows them: without document types,
/// comments and instructions, at most 10 MiB each. What is XML and cannot be used is left out where
/// it stands: more than 100 levels or 500 attributes, names that belong to no namespace or to one
/// of more than 256 characters, and what would make a stanza larger than 50 MiB in memory.
class XmlReader {
public:
    XmlReader();
    ~XmlReader();
    XmlReader(const XmlReader&) = delete;
    XmlReader& operator=(const XmlReader&) = delete;

    /// False when this is no such stream. What was complete before can still be taken.
    bool read(std::string_view bytes);

    struct Event {
        enum class Kind { Opened, Element, Closed };
        Kind kind;
        Element element;  ///< Opened: the stream's own, without what is in it
    };
    std::optional<Event> next();

    /// A new stream begins; what has not been taken is gone.
    void reset();

    /// The elements of a text that is no stream. None when it is not well-formed, or when a stream
    /// would leave something out.
    static std::optional<std::vector<Element>> parse(std::string_view text);

private:
    class Parser;

    void renew();

    std::unique_ptr<Parser> mParser;
    std::deque<Event> mEvents;
    std::string mOpening;  ///< the stream's opening tag, to begin another parser with
    std::size_t mStanzaBytes = 0;
};

}  // namespace Orvane::Xmpp
