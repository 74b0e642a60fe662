#include "AppDialogSet.h"

#include "DialogSet.h"
#include "DumCore.h"

namespace resip {

AppDialogSet::AppDialogSet(DialogUsageManager& dum) : mDum(dum) {}
AppDialogSet::~AppDialogSet() = default;

std::unique_ptr<AppDialog> AppDialogSet::createAppDialog(const SipMessage&) {
    return std::make_unique<AppDialog>(mDum);
}

void AppDialogSet::end() {
    if (mSet) mSet->end();
}

void AppDialogSet::end(const Data& reason) {
    if (mSet) mSet->endReason = reason;
    end();
}

unsigned int AppDialogSet::getResponseTime() const {
    return mSet ? mSet->responseTimeMs() : 0;
}

std::shared_ptr<UserProfile> AppDialogSet::selectUASUserProfile(const SipMessage&) {
    return mDum.getMasterProfile();
}

AppDialogSetHandle AppDialogSet::getHandle() const {
    return AppDialogSetHandle(const_cast<AppDialogSet&>(*this));
}

DialogSetId AppDialogSet::dialogSetId() const {
    return mSet ? mSet->id() : DialogSetId();
}

std::shared_ptr<UserProfile> AppDialogSet::getUserProfile() const {
    return mSet ? mSet->profile() : mDum.getMasterProfile();
}

AppDialog::AppDialog(DialogUsageManager& dum) : mDum(dum) {}
AppDialog::~AppDialog() = default;

AppDialogHandle AppDialog::getHandle() const {
    return AppDialogHandle(const_cast<AppDialog&>(*this));
}

AppDialogSetHandle AppDialog::getAppDialogSet() const {
    return mDialog ? mDialog->set().app().getHandle() : AppDialogSetHandle();
}

DialogId AppDialog::dialogId() const {
    return mDialog ? mDialog->id() : DialogId();
}

namespace {

template <typename T>
std::vector<Handle<T>> usagesOf(const Dialog* dialog) {
    std::vector<Handle<T>> found;
    if (!dialog) return found;
    for (const auto& usage : dialog->set().usages()) {
        auto* wanted = dynamic_cast<T*>(usage.get());
        if (!wanted || usage->isFinished()) continue;
        const AppDialogHandle app = wanted->getAppDialog();
        if (app.isValid() && app.get() == &dialog->app()) found.emplace_back(*wanted);
    }
    return found;
}

}  // namespace

InviteSessionHandle AppDialog::inviteSession() const {
    const auto sessions = usagesOf<InviteSession>(mDialog);
    return sessions.empty() ? InviteSessionHandle() : sessions.front();
}

std::vector<ClientSubscriptionHandle> AppDialog::clientSubscriptions() const {
    return usagesOf<ClientSubscription>(mDialog);
}

NameAddr AppDialog::getLocalContact() const {
    return mDialog ? mDialog->localContact() : NameAddr();
}

void AppDialog::setLocalContact(const NameAddr& contact) {
    if (mDialog) mDialog->setLocalContact(contact);
}

void AppDialog::setRemoteHost(const Data& host) {
    if (mDialog) mDialog->setRemoteHost(host);
}

}  // namespace resip
