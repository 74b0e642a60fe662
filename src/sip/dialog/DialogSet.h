#pragma once

#include <memory>
#include <vector>

#include "AppDialogSet.h"
#include "Dialog.h"
#include "Usage.h"

namespace resip {

class UserProfile;

/// Everything that grew from one first request: its usages, and the dialogs that the answers made.
/// It goes when both are gone.
class DialogSet {
public:
    DialogSet(DumCore& core, DialogSetId id, std::unique_ptr<AppDialogSet> app,
              std::shared_ptr<UserProfile> profile);
    ~DialogSet();

    const DialogSetId& id() const noexcept { return mId; }
    DumCore& core() const noexcept { return mCore; }
    AppDialogSet& app() const noexcept { return *mApp; }
    const std::shared_ptr<UserProfile>& profile() const noexcept { return mProfile; }

    template <typename T, typename... Args>
    T& addUsage(Args&&... args) {
        auto usage = std::make_unique<T>(*this, std::forward<Args>(args)...);
        T& added = *usage;
        mUsages.push_back(std::move(usage));
        return added;
    }
    const std::vector<std::unique_ptr<Usage>>& usages() const noexcept { return mUsages; }
    template <typename T>
    T* usage() const {
        for (const auto& usage : mUsages) {
            if (auto* found = dynamic_cast<T*>(usage.get()); found && !usage->isFinished()) {
                return found;
            }
        }
        return nullptr;
    }

    Dialog* findDialog(const Data& remoteTag) const;
    /// Makes the dialog, with the application's side of it, when it is not there yet.
    Dialog& dialogFor(const SipMessage& message);
    const std::vector<std::unique_ptr<Dialog>>& dialogs() const noexcept { return mDialogs; }
    /// For a usage that ends: lets go of its dialog, unless another usage is in it.
    void removeDialog(Dialog& dialog);

    /// Ends every usage.
    void end();
    /// Lets go of what has finished. True when nothing is left.
    bool sweep();

    /// RFC 3261 9.1 and others wait for it: the answer to the first request, in milliseconds.
    void noteResponseTime(const SipMessage& response, bool isChallenge);
    unsigned responseTimeMs() const noexcept { return mResponseTimeMs; }

    /// Who sent the first request. With a single Via nobody stands behind the sender.
    enum class Beginner { We, Sender, SomebodyBehindIt };
    Beginner beginner = Beginner::We;

    Data endReason;  ///< for the Reason header of whatever ends the set

private:
    DumCore& mCore;
    const DialogSetId mId;
    const std::unique_ptr<AppDialogSet> mApp;
    const std::shared_ptr<UserProfile> mProfile;
    std::vector<std::unique_ptr<Dialog>> mDialogs;
    std::vector<std::unique_ptr<Dialog>> mEndedDialogs;
    std::vector<std::unique_ptr<Usage>> mUsages;
    unsigned mChallengeTimeMs = 0;
    unsigned mResponseTimeMs = 0;
};

}  // namespace resip
