#pragma once

#include <string>
#include <typeinfo>

namespace resip {

/// The name of `type` as a person writes it.
std::string readableTypeName(const std::type_info& type);

}  // namespace resip
