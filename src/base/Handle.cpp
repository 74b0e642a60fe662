#include "Handle.h"

#include <atomic>

namespace resip {
namespace {

std::atomic<std::uint64_t> sLastId = 0;

}  // namespace

Handled::Handled() : mLife(std::make_shared<Life>(++sLastId)) {}

void Handled::refuse(const Life* life) {
    throw HandleException(life ? "Stale handle" : "Reference to unitialized handle.");
}

}  // namespace resip
