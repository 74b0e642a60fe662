#include "ReadMember.h"

namespace Orvane::Json {

const rapidjson::Value* findMember(const rapidjson::Value& object, const char* key) {
    if (!object.IsObject()) return nullptr;
    const auto member = object.FindMember(key);
    return member == object.MemberEnd() ? nullptr : &member->value;
}

}  // namespace Orvane::Json
