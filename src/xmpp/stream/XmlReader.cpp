#include "XmlReader.h"

#include <libxml/parser.h>

#include "TagTrimmer.h"
#include "base/Xml.h"

namespace Orvane::Xmpp {
namespace {

constexpr std::size_t kDeepest = 100;
constexpr int kMostAttributes = 500;  ///< and namespaces
constexpr std::size_t kLongestStanza = 10 << 20;
constexpr std::size_t kLargestStanza = 50 << 20;  ///< its elements in memory
/// Each element has a copy: in a stranger's message of 200 KB these could take gigabytes.
constexpr std::size_t kLongestNamespace = 256;
/// A parser keeps each name that it has seen for as long as it lives.
constexpr std::size_t kMostNames = 1 << 20;

/// Of "xml:lang". There are no elements in it.
constexpr const char* kReserved = "http://www.w3.org/XML/1998/namespace";

std::string textOf(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
}

}  // namespace

/// One run of libxml2.
class XmlReader::Parser {
public:
    explicit Parser(std::deque<Event>& events) : mEvents(events) {
        xmlSAXHandler calls{};
        calls.initialized = XML_SAX2_MAGIC;
        calls.startElementNs = [](void* self, const xmlChar* name, const xmlChar* prefix,
                                  const xmlChar* ns, int namespaceCount, const xmlChar** namespaces,
                                  int count, int, const xmlChar** attributes) {
            auto& parser = *static_cast<Parser*>(self);
            if (parser.mOpen.empty()) parser.keep(name, prefix, namespaceCount, namespaces);
            const bool isCut = count + namespaceCount > kMostAttributes;
            parser.open(name, ns, prefix != nullptr, isCut, count, attributes);
        };
        calls.endElementNs = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
            static_cast<Parser*>(self)->close();
        };
        calls.characters = [](void* self, const xmlChar* text, int length) {
            auto& parser = *static_cast<Parser*>(self);
            // Between stanzas text says nothing.
            if (parser.mOpen.size() < 2 || parser.mLevelsLeftOut) return;
            parser.mOpen.back().addText(
                {reinterpret_cast<const char*>(text), static_cast<std::size_t>(length)});
        };
        calls.cdataBlock = calls.characters;
        // RFC 6120, 11.1: none of these may come.
        calls.internalSubset = [](void* self, const xmlChar*, const xmlChar*, const xmlChar*) {
            static_cast<Parser*>(self)->refuse();
        };
        calls.comment = [](void* self, const xmlChar*) { static_cast<Parser*>(self)->refuse(); };
        calls.processingInstruction = [](void* self, const xmlChar*, const xmlChar*) {
            static_cast<Parser*>(self)->refuse();
        };
        calls.serror = [](void*, xmlErrorPtr) {};
        mContext.reset(xmlCreatePushParserCtxt(&calls, this, nullptr, 0, nullptr));
        if (!mContext) throw std::bad_alloc();
        // NOENT: "&amp;" becomes "&" in attributes, too. There are no other entities.
        // HUGE: long names are XML as well, and `kLongestStanza` bounds them.
        xmlCtxtUseOptions(mContext.get(), XML_PARSE_NONET | XML_PARSE_IGNORE_ENC | XML_PARSE_NOENT |
                                              XML_PARSE_HUGE);
    }

    bool read(std::string_view text) {
        const std::string bytes = mTrimmer.trim(text);
        xmlParseChunk(mContext.get(), bytes.data(), static_cast<int>(bytes.size()), 0);
        return !mIsRefused && mContext->wellFormed;
    }

    bool isBetweenStanzas() const {
        const auto* const input = mContext->input;
        return mOpen.size() == 1 && input && input->cur == input->end;
    }
    bool hasLeftOut() const { return mHasLeftOut; }
    std::size_t bytesOfNames() const { return xmlDictGetUsage(mContext->dict); }
    /// The stream's opening tag, without what only its reader wants to know.
    const std::string& opening() const { return mOpening; }

private:
    struct Free {
        void operator()(xmlParserCtxt* context) const { xmlFreeParserCtxt(context); }
    };

    void refuse() {
        mIsRefused = true;
        xmlStopParser(mContext.get());
    }

    void keep(const xmlChar* name, const xmlChar* prefix, int count, const xmlChar** namespaces) {
        mOpening = "<" + (prefix ? textOf(prefix) + ":" : "") + textOf(name);
        for (int i = 0; i < count; ++i) {
            const std::string declared = textOf(namespaces[2 * i]);
            mOpening += (declared.empty() ? " xmlns" : " xmlns:" + declared) + "='" +
                        escapeXml(textOf(namespaces[2 * i + 1])) + "'";
        }
        mOpening += '>';
    }

    /// Strangers write most of what is in a stanza, and a server that ends the stream for it gets
    /// no second chance: it delivers the same at the next login.
    bool isUsable(const Element& element, bool hasPrefix, bool isCut) const {
        if (mOpen.size() > kDeepest || element.ns() == kReserved) return false;
        if (hasPrefix && element.ns().empty()) return false;  // nobody has declared it
        if (element.ns().size() > kLongestNamespace) return false;
        // A stanza itself must be counted, and answered.
        if (isCut && mOpen.size() > 1) return false;
        return element.name().find(':') == std::string::npos;
    }

    void open(const xmlChar* name, const xmlChar* ns, bool hasPrefix, bool isCut, int count,
              const xmlChar** attributes) {
        if (mOpen.size() == 1) mStanzaSize = 0;
        Element element("");
        if (!mLevelsLeftOut && mStanzaSize < kLargestStanza) {
            element = Element(textOf(name), textOf(ns));
            mStanzaSize += element.size();
        }
        if (!element || !isUsable(element, hasPrefix, isCut)) {
            if (mOpen.empty()) return refuse();
            mHasLeftOut = true;
            ++mLevelsLeftOut;
            return;
        }
        for (int i = 0; i < count; ++i, attributes += 5) {
            // Name, prefix and namespace, then where the value begins and ends.
            const std::string prefix = textOf(attributes[1]);
            if (!prefix.empty() && prefix != "xml") continue;
            const std::string attribute = (prefix.empty() ? "" : "xml:") + textOf(attributes[0]);
            if (attribute.front() == ':') continue;
            if (isCut && !isOfStanzas(attribute)) continue;
            element.set(attribute, {reinterpret_cast<const char*>(attributes[3]),
                                    reinterpret_cast<const char*>(attributes[4])});
        }
        if (mOpen.empty()) mEvents.push_back({Event::Kind::Opened, element});
        mOpen.push_back(std::move(element));
    }

    void close() {
        if (mLevelsLeftOut) {
            --mLevelsLeftOut;
            return;
        }
        if (mOpen.empty()) return;
        Element element = std::move(mOpen.back());
        mOpen.pop_back();
        if (mOpen.size() > 1) {
            mOpen.back().add(std::move(element));
        } else {
            const auto kind = mOpen.empty() ? Event::Kind::Closed : Event::Kind::Element;
            mEvents.push_back({kind, std::move(element)});
        }
    }

    std::deque<Event>& mEvents;
    TagTrimmer mTrimmer{kMostAttributes};
    std::vector<Element> mOpen;
    std::size_t mStanzaSize = 0;     ///< in memory, of the elements so far
    std::size_t mLevelsLeftOut = 0;  ///< open elements that nobody will see
    bool mHasLeftOut = false;
    std::string mOpening;
    bool mIsRefused = false;
    std::unique_ptr<xmlParserCtxt, Free> mContext;
};

XmlReader::XmlReader() : mParser(std::make_unique<Parser>(mEvents)) {}
XmlReader::~XmlReader() = default;

bool XmlReader::read(std::string_view bytes) {
    const std::size_t before = mEvents.size();
    if (!mParser->read(bytes)) return false;
    mStanzaBytes = (mEvents.size() == before ? mStanzaBytes : 0) + bytes.size();
    if (mStanzaBytes > kLongestStanza) return false;
    if (mParser->bytesOfNames() > kMostNames && mParser->isBetweenStanzas()) renew();
    return true;
}

void XmlReader::renew() {
    const std::string opening = mParser->opening();
    mParser = std::make_unique<Parser>(mEvents);
    mParser->read(opening);
    mEvents.pop_back();  // it has been told already
}

std::optional<XmlReader::Event> XmlReader::next() {
    if (mEvents.empty()) return std::nullopt;
    Event event = std::move(mEvents.front());
    mEvents.pop_front();
    return event;
}

void XmlReader::reset() {
    mEvents.clear();
    mStanzaBytes = 0;
    mParser = std::make_unique<Parser>(mEvents);
}

std::optional<std::vector<Element>> XmlReader::parse(std::string_view text) {
    XmlReader reader;
    if (!reader.read("<stream xmlns='jabber:client'>") || !reader.read(text) ||
        !reader.read("</stream>") || reader.mParser->hasLeftOut()) {
        return std::nullopt;
    }
    std::vector<Element> elements;
    bool isClosed = false;
    while (auto event = reader.next()) {
        if (event->kind == Event::Kind::Element) elements.push_back(std::move(event->element));
        isClosed = event->kind == Event::Kind::Closed;
    }
    if (!isClosed) return std::nullopt;
    return elements;
}

}  // namespace Orvane::Xmpp
