/*
 * Keeps the usages and dialogs that grow from one first request. Dialogs are found by remote tag
 * or made on demand; removeDialog only parks one that has ended, and sweep frees it later,
 * together with the usages that are over. Callbacks can so go on using both until the next sweep.
 */
#include "DialogSet.h"

#include <algorithm>

#include "DumCore.h"

namespace resip {

DialogSet::DialogSet(DumCore& core, DialogSetId id, std::unique_ptr<AppDialogSet> app,
                     std::shared_ptr<UserProfile> profile)
    : mCore(core), mId(std::move(id)), mApp(std::move(app)), mProfile(std::move(profile)) {
    mApp->mSet = this;
}

DialogSet::~DialogSet() {
    // Emptied by hand, so that mApp still points to this set while usages and dialogs are
    // destroyed.
    mUsages.clear();
    mDialogs.clear();
    mEndedDialogs.clear();
    mApp->mDeletedByShutdown = mCore.isShutDown();
    mApp->mSet = nullptr;
}

Dialog* DialogSet::findDialog(const Data& remoteTag) const {
    const auto dialog = std::find_if(mDialogs.begin(), mDialogs.end(), [&](const auto& dialog) {
        return dialog->id().remoteTag == remoteTag;
    });
    return dialog == mDialogs.end() ? nullptr : dialog->get();
}

Dialog& DialogSet::dialogFor(const SipMessage& message) {
    const Data remoteTag = DialogId(message).remoteTag;
    if (Dialog* known = findDialog(remoteTag)) return *known;
    mDialogs.push_back(std::make_unique<Dialog>(*this, message, mApp->createAppDialog(message)));
    mDialogs.back()->app().mDialog = mDialogs.back().get();
    return *mDialogs.back();
}

void DialogSet::removeDialog(Dialog& dialog) {
    const AppDialogHandle app = dialog.app().getHandle();
    const auto users = std::count_if(mUsages.begin(), mUsages.end(), [&](const auto& usage) {
        const auto* seen = dynamic_cast<const DialogUsage*>(usage.get());
        return seen && !usage->isFinished() && seen->getAppDialog() == app;
    });
    // The usage that ends counts itself while it is not finished. With a count of 2 another one
    // needs the dialog, and it stays.
    if (users > 1) return;
    const auto entry = std::find_if(mDialogs.begin(), mDialogs.end(),
                                    [&](const auto& kept) { return kept.get() == &dialog; });
    if (entry == mDialogs.end()) return;
    mEndedDialogs.push_back(std::move(*entry));  // callbacks may still be about it
    mDialogs.erase(entry);
}

// Goes by index and reads the size anew: a usage added meanwhile may move the vector's storage,
// and is ended by this same loop.
void DialogSet::end() {
    // Ending one usage may begin another.
    for (std::size_t i = 0; i < mUsages.size(); ++i) {
        if (!mUsages[i]->isFinished()) mUsages[i]->shutDown();
    }
}

bool DialogSet::sweep() {
    std::erase_if(mUsages, [](const auto& usage) { return usage->isOver(); });
    mEndedDialogs.clear();
    return mUsages.empty();
}

void DialogSet::noteResponseTime(const SipMessage& response, bool isChallenge) {
    const auto times = response.header(h_XResponseTime);
    if (times.empty()) return;
    const auto ms = times.front().toUInt32();
    if (isChallenge) {
        mChallengeTimeMs = ms;
    } else if (mResponseTimeMs == 0) {
        // A challenge after 40 ms and an answer after 60 ms give 100. Later answers leave a sum
        // that is not 0 alone.
        mResponseTimeMs = ms + mChallengeTimeMs;
    }
}

}  // namespace resip
