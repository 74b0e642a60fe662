#pragma once

#include <orvane/Export.h>

// The library keeps a description of its public enumerations and records, in the types of OpenAPI.
// Applications may add their own. A later description replaces an earlier one of the same name. Any
// thread.

extern "C" {

/// An enumeration and the names of its values.
ORVANE_API void orv_register_openapi_enum(const char* name, const char** values, int count);

/// A record. Each field is five texts: its name, its type in C++, its type in OpenAPI or "auto" for
/// the one that follows from C++, its default (of an "array", the type of an element), and "0" or
/// "1". `count` is the number of texts.
ORVANE_API void orv_register_openapi_type(const char* name, const char** fields, int count);
}
