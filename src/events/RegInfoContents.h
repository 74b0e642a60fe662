/*
 * Holds a parsed registration document: a version, whether it is full or partial, and
 * registrations that own their contacts by value. The getters go through parsed, so reading
 * happens at the first access and later ones return the stored members. The references they return
 * live as long as the object.
 */
#pragma once

#include <orvane/Vector.h>

#include "sip/message/Contents.h"
#include "sip/message/Uri.h"

namespace Orvane {
namespace SipRegEvent {

/// Who is registered where (RFC 3680). One that is broken is empty.
class RegInfoContents final : public resip::Contents {
public:
    enum State : int { State_Full, State_Partial };

    struct Contact {
        enum State : int { State_Active, State_Terminated };
        // Values index kEvents in the source file, so both must keep the same order.
        enum Event : int {
            Event_Registered,
            Event_Created,
            Event_Refreshed,
            Event_Shortened,
            Event_Expired,
            Event_Deactivated,
            Event_Probation,
            Event_Unregistered,
            Event_Rejected,
        };
        resip::Uri uri;
        resip::Data displayName;
        State state = State_Active;
        Event event = Event_Registered;
        int durationRegistered = 0;  ///< seconds, as the next two
        int expires = 0;
        int retryAfter = 0;
        resip::Data id;
        // Kept as the text of the attribute, not as a number.
        resip::Data q;
        resip::Data callId;
        int cseq = 0;
    };

    struct Registration {
        // Values index kRegistrationStates. They differ from those of Contact::State, where active
        // is 0, so the two cannot be cast into each other.
        enum State : int { State_Init, State_Active, State_Terminated };
        resip::Data id;
        resip::Uri aor;
        State state = State_Init;
        orv::vector<Contact> contacts;
    };

    using Contents::Contents;

    /// These bodies are read from the start of the process on; always true.
    static bool init();
    static const resip::Mime& getStaticType();

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<RegInfoContents>(*this);
    }

    unsigned int getVersion() const { return parsed().mVersion; }
    State getState() const { return parsed().mState; }
    const orv::vector<Registration>& getRegistrations() const { return parsed().mRegistrations; }

private:
    // Getters must come through here: read directly, the members could still be at their defaults.
    const RegInfoContents& parsed() const {
        checkParsed();
        return *this;
    }
    void parse(resip::ParseBuffer& in) override;
    /// Without the contacts.
    void encodeParsed(std::ostream& out) const override;

    unsigned int mVersion = 0;
    State mState = State_Full;
    orv::vector<Registration> mRegistrations;
};

}  // namespace SipRegEvent
}  // namespace Orvane
