#include <orvane/Allocator.h>

#include <cstdint>
#include <cstdlib>
#include <new>

namespace orv {

void* allocator::static_allocate(std::size_t size) {
    if (size == SIZE_MAX) throw std::bad_array_new_length();
    for (;;) {
        if (void* const block = std::malloc(size ? size : 1)) return block;
        const std::new_handler handler = std::get_new_handler();
        if (!handler) throw std::bad_alloc();
        handler();
    }
}

void allocator::static_deallocate(void* block, std::size_t) noexcept {
    std::free(block);
}

}  // namespace orv
