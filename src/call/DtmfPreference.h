/*
 * Holds an account's ways of sending digits in order of preference and picks one for each digit.
 * `choose` starts at the first place and moves on when that mode cannot be used, ending with
 * in-band sound when the list runs out.
 */
#pragma once

#include <orvane/SipConversationManager.h>

#include <array>
#include <string>

#include "base/LogSubsystem.h"

namespace Orvane {
namespace SipConversation {

/// Which ways one digit takes.
struct DtmfWays {
    bool asRtpEvent = false;
    bool asSound = false;
    bool asInfo = false;
};

/// The ways for digits that an account prefers.
class DtmfPreference {
public:
    void set(unsigned place, DtmfMode mode) {
        if (place >= mModes.size()) {
            // A place beyond the last clears the whole list, the initial preference included.
            mModes = {};
        } else {
            mModes[place] = mode;
        }
    }
    void log(const char* operation) const {
        LOG_AT(Info, LogSubsystem::SIP_CALL, "DTMF preference at " << operation << ": " << text());
    }
    bool wantsRtpEvents() const { return waysOf(mModes[0]).asRtpEvent; }

    /// The first way that is open. `hasStream`: there is sound; `refusesInfo`: the peer has refused
    /// a digit in a message.
    DtmfWays choose(bool hasStream, bool refusesInfo) const {
        std::size_t place = 0;
        int mode = mModes[0];
        const auto skip = [&](int barred) {
            while (mode == barred) {
                // An unset place ends the list just as its real end does. With RFC2833, SIP_INFO
                // and then nothing, a call without a stream takes SIP_INFO; if that is refused
                // too, place 2 is unset and InBand results. The loop ends there, as InBand is
                // never barred.
                mode = ++place < mModes.size() && mModes[place] ? mModes[place] : DtmfMode_InBand;
            }
        };
        // Only a mode equal to the barred one is passed over; combined modes are kept whole.
        if (!hasStream) skip(DtmfMode_RFC2833);
        if (refusesInfo) skip(DtmfMode_SIP_INFO);
        return waysOf(mode);
    }

private:
    std::string text() const {
        std::string digits;
        for (const int mode : mModes) digits += std::to_string(mode);
        return digits;
    }
    static DtmfWays waysOf(int mode) {
        switch (mode) {
            case DtmfMode_RFC2833:
                return {true, false, false};
            case DtmfMode_InBand:
                return {false, true, false};
            case DtmfMode_SIP_INFO:
                return {false, false, true};
            case DtmfMode_RFC2833_InBand:
                return {true, true, false};
            case DtmfMode_RFC2833_SIP_INFO:
                return {true, false, true};
            case DtmfMode_InBand_SIP_INFO:
                return {false, true, true};
            case DtmfMode_Everything:
                return {true, true, true};
            default:
                // An unset mode gives no way at all.
                return {};
        }
    }

    // Only the first place gets a value; the other six start at 0.
    std::array<int, 7> mModes{DtmfMode_RFC2833_InBand};  ///< 0: unset
};

}  // namespace SipConversation
}  // namespace Orvane
