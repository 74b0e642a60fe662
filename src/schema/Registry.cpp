/*
 * Collects descriptions of enumerations and records and works out what each field is in a schema.
 * Two free functions at the end turn arrays of texts into the registry's own types and hand them
 * to the one instance, which fills itself with the library's catalogue when it is made. An
 * enumeration must be registered before the records that use it, since a field's schema type and
 * values are settled once, in addType. One mutex guards both maps.
 */
#include "Registry.h"

#include <orvane/OpenApi.h>

#include "Catalogue.h"

namespace Orvane::Schema {
namespace {

template <std::size_t size>
bool isOneOf(const std::string& text, const char* const (&texts)[size]) {
    return std::ranges::find(texts, text) != std::end(texts);
}

bool contains(const std::string& text, const char* part) {
    return text.find(part) != std::string::npos;
}

}  // namespace

Registry& Registry::instance() {
    static Registry registry;
    return registry;
}

Registry::Registry() {
    // Must work on the reference it gets: a call of instance() from in there would enter the
    // initialisation of the static that is still running.
    addCatalogue(*this);
}

void Registry::addEnum(const std::string& name, std::vector<std::string> values) {
    std::lock_guard lock(mMutex);
    mEnums[name] = std::move(values);
}

void Registry::addType(const std::string& name, std::vector<FieldTexts> texts) {
    std::lock_guard lock(mMutex);
    std::vector<Field> fields;
    for (FieldTexts& each : texts) {
        Field field{std::move(each), {}};
        if (field.schemaType == "auto") field.schemaType = inferSchemaType(field.declaredType);
        const std::vector<std::string>* values = nullptr;
        if (field.schemaType == "string") values = findEnum(field.declaredType);
        // Here defaultText names the element's type, so an array of a known enumeration gets that
        // enumeration's values.
        if (field.schemaType == "array") values = findEnum(field.defaultText);
        if (values) field.enumValues = *values;
        fields.push_back(std::move(field));
    }
    mTypes[name] = std::move(fields);
}

std::map<std::string, std::vector<std::string>> Registry::enums() const {
    std::lock_guard lock(mMutex);
    return mEnums;
}

std::map<std::string, std::vector<Field>> Registry::types() const {
    std::lock_guard lock(mMutex);
    return mTypes;
}

/// By its whole name, or else by what follows the last colon.
const std::vector<std::string>* Registry::findEnum(const std::string& declaredType) const {
    // Called with mMutex held, as inferSchemaType is, so neither may lock it again: the mutex is
    // not recursive. The result points into mEnums and is to be used only under that lock.
    if (declaredType.empty()) return nullptr;
    auto entry = mEnums.find(declaredType);
    const auto colon = declaredType.rfind(':');
    // If "Media::AudioLayer" is not found whole, the text after the colon at position 6,
    // "AudioLayer", is tried. A name that ends in a colon has nothing left to try.
    if (entry == mEnums.end() && colon != std::string::npos && colon + 1 < declaredType.size()) {
        entry = mEnums.find(declaredType.substr(colon + 1));
    }
    return entry == mEnums.end() ? nullptr : &entry->second;
}

std::string Registry::inferSchemaType(const std::string& declaredType) const {
    static constexpr const char* kIntegers[]{
        "int",      "unsigned int", "long",     "unsigned long", "long long", "unsigned long long",
        "uint64_t", "int64_t",      "uint32_t", "int32_t",       "uint16_t",  "int16_t",
        "uint8_t",  "int8_t"};
    if (isOneOf(declaredType, kIntegers)) return "integer";
    if (isOneOf(declaredType, {"float", "double"})) return "number";
    if (declaredType == "bool") return "boolean";
    if (isOneOf(declaredType, {"std::string", "orv::string"})) return "string";
    for (const char* part : {"EventQueueId", "CipherSuite"}) {
        if (contains(declaredType, part)) return "string";
    }
    for (const char* part : {"Handle", "EventId"}) {
        if (contains(declaredType, part)) return "integer";
    }
    return findEnum(declaredType) ? "string" : "object";
}

}  // namespace Orvane::Schema

using Orvane::Schema::FieldTexts;
using Orvane::Schema::Registry;

void orv_register_openapi_enum(const char* name, const char** values, int count) {
    if (!name || (!values && count > 0)) return;
    std::vector<std::string> names;
    for (int i = 0; i < count; ++i) {
        if (!values[i]) return;
        names.push_back(values[i]);
    }
    Registry::instance().addEnum(name, std::move(names));
}

void orv_register_openapi_type(const char* name, const char** texts, int count) {
    constexpr int kTextsPerField = 5;
    if (!name || (!texts && count > 0)) return;
    std::vector<FieldTexts> fields;
    // A count of 12 makes two fields and ignores the last two texts; with 0 the type is registered
    // without fields. A null among the texts of a field drops the whole type, as nothing has been
    // registered yet.
    for (; count >= kTextsPerField; count -= kTextsPerField, texts += kTextsPerField) {
        if (std::find(texts, texts + kTextsPerField, nullptr) != texts + kTextsPerField) return;
        // Compares characters, not pointers; a fifth text other than "1" gives false.
        fields.push_back(
            {texts[0], texts[1], texts[2], texts[3], std::string_view(texts[4]) == "1"});
    }
    Registry::instance().addType(name, std::move(fields));
}
