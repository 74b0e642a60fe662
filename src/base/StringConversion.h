#pragma once

#include <orvane/String.h>

#include "Data.h"

namespace orv {

/// The way back needs no function: a Data is taken wherever an orv::string is.
inline resip::Data toData(const string& text) { return text.view(); }

}  // namespace orv
