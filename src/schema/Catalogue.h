#pragma once

namespace Orvane::Schema {

class Registry;

/// Describes the library's own public enumerations and records, from the descriptions that the
/// modules have of them.
void addCatalogue(Registry& registry);

}  // namespace Orvane::Schema
