/*
 * Parses the input as a SIP message and reads it in many ways, sound or not. Only a message that
 * passes check() goes on: its text has to read and write as the same, and a copy has to outlive
 * the original. Then the headers of the copy are touched, and what it writes has to pass check()
 * as well.
 */
#include "sip/message/SipMessage.h"

#include <cstdlib>
#include <sstream>

#include "sip/message/SipHelpers.h"

using namespace resip;

namespace {

void require(bool fact) {
    if (!fact) std::abort();
}

void readEverything(const SipMessage& message) {
    for (int type = 0; type < kHeaderTypes; ++type) {
        message.isWellFormed(static_cast<HeaderType>(type));
    }
    message.unknownHeaders();
    message.getTransactionId();
    message.brief();
    if (const Contents* contents = message.getContents()) contents->bodyData();
    std::ostringstream log;
    message.encodeForLog(log);
}

/// What the application hears of a message must not depend on its being sound.
void readForApplication(const SipMessage& message) noexcept {
    using Orvane::SipHelpers;
    orv::string address, name, text;
    orv::vector<Orvane::HistoryInfo> infos;
    orv::vector<orv::string> identities;
    SipHelpers::getAnswerMode(message);
    SipHelpers::getFirstAlertInfoOrCallInfo(message);
    SipHelpers::getFirstWarning(message);
    SipHelpers::populateDiversion(message, address, name, text);
    SipHelpers::populateHistoryInfos(message, infos);
    SipHelpers::populatePAssertedIdentities(message, identities);
    SipHelpers::populatePCalledPartyId(message, address, name);
    SipHelpers::populateReferredBy(message, address, name);
    SipHelpers::populateSessionId(message, text);
}

/// From now on the values are written, and no longer what was received.
template <typename Value>
void touch(SipMessage& message, HeaderTag<Value> tag) {
    if (message.isWellFormed(tag)) message.header(tag);
}

void touchEverything(SipMessage& message) {
// TOUCH serves for both macro arguments of RESIP_HEADERS; of an entry it uses only the name, so X
// becomes touch(message, h_X).
#define TOUCH(name, wire, compact, Value) touch(message, h_##name);
    RESIP_HEADERS(TOUCH, TOUCH)
#undef TOUCH
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) try {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    auto message = SipMessage::fromWire(bytes);
    readEverything(*message);
    // This is noexcept: an exception from a helper terminates the process and does not reach the
    // catch below.
    readForApplication(*message);
    if (message->check()) return 0;

    // A sound message stays one, whatever we do to it, and its copies stand on their own.
    const std::string wire = message->toWire();
    require(SipMessage::fromWire(wire)->toWire() == wire);
    SipMessage copy(*message);
    // Freed before the copy is read, so that the sanitizers can see a copy which still points into
    // the original.
    message.reset();
    require(copy.toWire() == wire);
    touchEverything(copy);
    const SipMessage changed(copy);
    // Not compared with wire, as touched headers may be written differently; it only has to be
    // sound.
    require(!SipMessage::fromWire(changed.toWire())->check());
    return 0;
} catch (const ParseException&) {
    return 0;
}
