#pragma once

#include <orvane/Result.h>
