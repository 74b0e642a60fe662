#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

/// Counts what a program allocates. For the one source file of a benchmark: it replaces the
/// operators of the whole program.
inline std::atomic<std::size_t> allocations{0};

// Not inlined: the compiler would see malloc's pointer go to delete, and warn.
[[gnu::noinline]] void* operator new(std::size_t size) {
    ++allocations;
    if (void* block = std::malloc(size)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}
