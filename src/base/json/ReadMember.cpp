/*
 * Looks up members of a JSON object, by search or with a guess at the position. The pointers
 * returned lead into the object and last no longer than its members do.
 */
#include "ReadMember.h"

namespace Orvane::Json {

const rapidjson::Value* findMember(const rapidjson::Value& object, const char* key) {
    if (!object.IsObject()) return nullptr;
    const auto member = object.FindMember(key);
    return member == object.MemberEnd() ? nullptr : &member->value;
}

const rapidjson::Value* findMember(const rapidjson::Value& object, const char* key,
                                   std::size_t& next) {
    if (object.IsObject() && next < object.MemberCount()) {
        const auto member = object.MemberBegin() + static_cast<std::ptrdiff_t>(next);
        const rapidjson::Value& name = member->name;  // which can hold a zero
        if (std::string_view(name.GetString(), name.GetStringLength()) == key) {
            ++next;
            return &member->value;
        }
    }
    // Out of order, the search answers and `next` stays. With members a, b, c and the questions a,
    // c, b, only c is searched for: b is still expected at index 1.
    return findMember(object, key);
}

}  // namespace Orvane::Json
