#pragma once

#include <orvane/Export.h>

#include <cstddef>

namespace orv {

/// The heap behind `orv::string` and `orv::vector`. What one side of the library's boundary
/// allocates, the other may release.
class ORVANE_API allocator {
public:
    /// Never null. Asks the new-handler when memory runs out, then throws std::bad_alloc; a `size`
    /// of SIZE_MAX throws std::bad_array_new_length.
    static void* static_allocate(std::size_t size);
    static void static_deallocate(void* block, std::size_t size) noexcept;
};

}  // namespace orv
