#pragma once

#include "base/APILogger.h"
#include "base/Log.h"

/// LOG_CALL(SIP_EVENT, subscription << ", " << address), in the function that an application has
/// called, writes "Orvane::SipEvent::SipEventManagerInterface::addParticipant 5,
/// sip:bob@example.org".
#define LOG_CALL(subsystem, arguments)               \
    LOG_AT(Debug, ::Orvane::LogSubsystem::subsystem, \
           ::Orvane::APILogger::qualifiedName(__PRETTY_FUNCTION__) << " " << arguments)
