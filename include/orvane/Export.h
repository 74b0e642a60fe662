#pragma once

/// Marks what an application can link against. Everything else stays inside the library.
#define ORVANE_API __attribute__((visibility("default")))
