/*
 * Builds an opaque body from bytes and a media type.
 */
#include "GenericContents.h"

namespace resip {

GenericContents::GenericContents(Data bytes, Mime type)
    : Contents(std::move(type)), mBytes(std::move(bytes)) {}

}  // namespace resip
