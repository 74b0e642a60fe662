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
        if (std::strcmp(member->name.GetString(), key) == 0) {
            ++next;
            return &member->value;
        }
    }
    return findMember(object, key);
}

}  // namespace Orvane::Json
