/*
 * Keeps a body either as bytes or as parsed values, and picks the class for a media type from a
 * registry that factories enter and leave by themselves. A body with bytes is parsed at the first
 * access and still goes out as those bytes; markChanged drops them, and from then on encodeParsed
 * writes the body.
 */
#include "Contents.h"

#include <locale>
#include <map>
#include <mutex>
#include <sstream>

#include "ContentsFactory.h"
#include "GenericContents.h"
#include "Redaction.h"

namespace resip {
namespace {

struct Registry {
    std::mutex mutex;
    // Not owned: each factory takes its own entry out when it is destroyed.
    std::map<Data, const ContentsFactoryBase*> factories;
};

// Factories are static objects of many files: the registry is there before the first of them and
// after the last.
Registry& registry() {
    // Made at the first call, whichever file that comes from, and never deleted, so destructors
    // that run at exit still find it.
    static auto* const theRegistry = new Registry;
    return *theRegistry;
}

Data keyOf(const Mime& type) {
    return (Data(type.type()) + "/" + type.subtype()).toLower();
}

}  // namespace

ContentsFactoryBase::ContentsFactoryBase(const Mime& type) : mKey(keyOf(type)) {
    std::lock_guard lock(registry().mutex);
    // A second factory for the same type takes the place of the first.
    registry().factories[mKey] = this;
}

ContentsFactoryBase::~ContentsFactoryBase() {
    std::lock_guard lock(registry().mutex);
    const auto entry = registry().factories.find(mKey);
    // When A and then B registered for one type, the end of A must not remove B.
    if (entry != registry().factories.end() && entry->second == this) {
        registry().factories.erase(entry);
    }
}

std::unique_ptr<Contents> Contents::create(const HeaderFieldValue& bytes, const Mime& type) {
    // Held while make runs, so the factory cannot leave the registry meanwhile. The mutex is not
    // recursive: a constructor that make calls must not call create itself.
    std::lock_guard lock(registry().mutex);
    const auto entry = registry().factories.find(keyOf(type));
    if (entry != registry().factories.end()) return entry->second->make(bytes, type);
    return std::make_unique<GenericContents>(bytes, type);
}

Contents::Contents(Data text, Mime type)
    : mOwn(std::make_shared<const std::string>(std::move(text).toString())),
      mType(std::move(type)) {
    // Set here and not in the list above, because mReceived is initialized before mOwn.
    mReceived = {mOwn->data(), mOwn->size()};
}

Contents::Contents(const Contents& other) : Contents(Mime()) {
    *this = other;
}

Contents& Contents::operator=(const Contents& other) {
    if (this == &other) return *this;
    contentId = other.contentId;
    contentDisposition = other.contentDisposition;
    contentTransferEncoding = other.contentTransferEncoding;
    mReceived = other.mReceived;
    mOwn = other.mOwn;
    mType = other.mType;
    mParsed = other.mParsed;
    // The bytes belong to the caller and may go before this copy does. Text in mOwn never changes,
    // so copies share it without this step.
    if (mReceived.bytes && !mOwn) {
        mOwn = std::make_shared<const std::string>(mReceived.text());
        mReceived = {mOwn->data(), mOwn->size()};
    }
    return *this;
}

std::string Contents::bodyData() const {
    if (mReceived.bytes) return std::string(mReceived.text());
    std::ostringstream out;
    out.imbue(std::locale::classic());  // the application may have chosen another
    encodeParsed(out);
    return std::move(out).str();
}

void Contents::checkParsed() const {
    if (mParsed || !mReceived.bytes) return;
    ParseBuffer in(mReceived.text());
    // Reading a body on demand changes nothing that a caller could see.
    const_cast<Contents*>(this)->parse(in);
    // Stays false when parse throws, so the next access tries again and throws again.
    mParsed = true;
}

void Contents::markChanged() {
    // Must come first: the bytes dropped below are the only source of the values. If it throws,
    // the body is still as it was.
    checkParsed();
    mReceived = {};
    mOwn.reset();
}

std::ostream& operator<<(std::ostream& out, const Contents& contents) {
    return out << redactedBody(contents.getType(), contents.bodyData());
}

}  // namespace resip
