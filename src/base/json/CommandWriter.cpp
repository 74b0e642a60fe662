/*
 * Compiles the members of rapidjson's writer for TextOutput here.
 */
#include "CommandWriter.h"

template class rapidjson::Writer<Orvane::Json::TextOutput>;
