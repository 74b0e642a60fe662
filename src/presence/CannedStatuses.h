#pragma once

#include <orvane/SipPresenceConfigurationManager.h>
#include <orvane/SipPresenceDocument.h>

namespace Orvane {
namespace SipPresence {

// What the states that a user picks from a list mean as a document. `mapping` is one of
// CannedStatusMapping; any other number stands for the standard one.

CannedStatus cannedStatusFromPresence(const Presence& presence, int mapping);

/// Changes the first tuple and the first person, which have to be there.
void applyCannedStatus(CannedStatus status, Presence& presence, int mapping);

/// Puts the user's own words in the place of the notes; none change nothing.
void applyNote(Presence& presence, const orv::string& text);

/// Whether a note only says the same as a canned status.
bool isCannedNote(const Note& note);

}  // namespace SipPresence
}  // namespace Orvane
