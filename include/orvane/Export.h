#pragma once

// Clang 14 and older compilers take C++14 unless told otherwise.
#if __cplusplus < 201703L
#error "Orvane's headers need C++17 or later: compile with -std=c++17"
#endif

/// Marks what an application can link against. Everything else stays inside the library.
#define ORVANE_API __attribute__((visibility("default")))
