#pragma once

#include <vector>

#include "CallMediaSettings.h"
#include "ProtectionInUse.h"

namespace resip {
class SipMessage;
}

namespace recon {

class RemoteParticipant;

/// Drives the streams of a call by what one of its legs has agreed on.
class LegStreams {
public:
    struct Agreement {
        const resip::SdpContents& local;
        const resip::SdpContents* remote;  ///< null: only our offer is out
        MediaTerms wanted;
        const CallMediaSettings& settings;
        bool weOffered;
    };

    explicit LegStreams(RemoteParticipant& leg) : mLeg(leg) {}

    /// Brings them in line, and tells the application. False when that ends the call. `message`
    /// null: no news of the peer are the reason.
    bool follow(const Agreement& agreement, const resip::SipMessage* message);
    /// What the peer sends may come before its answer. `isFirst`: nothing was agreed before, which
    /// would hold until then.
    void listen(const Agreement& offer, bool isFirst);
    /// From other places that rang as well: one may have had them since `follow`, or have wanted
    /// what this one does without.
    void takeOver(const Agreement& agreement);
    /// The application wants other directions. Nobody hears or sees more than it wants, even if the
    /// peer never answers.
    void heedWishes(const Agreement& agreement);
    void pause();
    void stop();

    const ProtectionInUse& protection() const noexcept { return mProtection; }

private:
    std::vector<StreamPlan> plan(const Agreement& agreement) const;
    void log(const StreamPlan& plan) const;
    void report(const std::vector<StreamPlan>& plans, const resip::SipMessage* message);

    RemoteParticipant& mLeg;
    ProtectionInUse mProtection;
    bool mAreShared = false;  ///< other places rang as well when the agreement was followed last
};

}  // namespace recon
