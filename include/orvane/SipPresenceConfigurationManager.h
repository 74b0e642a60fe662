#pragma once

#include <orvane/Export.h>

namespace Orvane {

class Phone;

namespace SipPresence {

/// The states that a user picks from a list, and how those of others are shown.
enum CannedStatus : int {
    CannedStatus_Available = 1000,
    CannedStatus_Busy = 1100,
    CannedStatus_Away = 1200,
    CannedStatus_OnThePhone = 1300,
    CannedStatus_NotAvailable = 1400,  ///< for calls
    CannedStatus_DND = 1500,           ///< do not disturb
    CannedStatus_AppearOffline = 1600,
    CannedStatus_Idle = 1700,
    CannedStatus_Other = 1800,  ///< nothing of these: look at the document
    CannedStatus_Lunch = 2000,
    CannedStatus_Vacation = 2100,
    CannedStatus_PendingAuth = 2200,  ///< for the application's own use
};

enum CannedStatusMapping : int {
    /// What somebody does and English notes. Lunch and vacation arrive as Other.
    CannedStatusMapping_Standard = 0,
    /// No notes. Who does not want to be called is closed. Do-not-disturb, idle and not available
    /// for calls arrive as Other.
    CannedStatusMapping_Alternate = 1,
};

/// How a phone writes canned states into presence documents and reads them. Any thread.
class ORVANE_API SipPresenceConfigurationManager {
public:
    /// Null for a null phone and for one that ends.
    static SipPresenceConfigurationManager* getInterface(Phone* phone);

    virtual void setCannedStatusMapping(int mapping) = 0;
    virtual int getCannedStatusMapping() = 0;

protected:
    virtual ~SipPresenceConfigurationManager() = default;
};

}  // namespace SipPresence
}  // namespace Orvane
