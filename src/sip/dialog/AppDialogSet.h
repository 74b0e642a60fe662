#pragma once

#include <memory>
#include <vector>

#include "Handles.h"
#include "sip/message/DialogId.h"
#include "sip/message/NameAddr.h"

namespace resip {

class Dialog;
class DialogSet;
class DialogUsageManager;
class SipMessage;
class UserProfile;

/// The application's side of one request and of all that grows from it: derive to keep data there.
///
/// Before a `make...` call names it its creator may delete it; from then on, and when a factory
/// gave it out, it belongs to the dialog layer, which deletes it after the last callback.
class AppDialogSet : public Handled {
public:
    explicit AppDialogSet(DialogUsageManager& dum);
    virtual ~AppDialogSet();
    AppDialogSet(const AppDialogSet&) = delete;
    AppDialogSet& operator=(const AppDialogSet&) = delete;

    /// A new dialog begins: a fork answered, or a peer called.
    virtual std::unique_ptr<AppDialog> createAppDialog(const SipMessage& message);
    /// Ends every usage. Legal before anything was sent: then the set goes without traffic and
    /// without callbacks.
    virtual void end();
    /// The same, with `reason` as the Reason header's text.
    virtual void end(const Data& reason);
    virtual const char* getClassName() const { return "AppDialogSet"; }
    /// How long the answer to the first request took, in milliseconds, with the answer to a
    /// challenge included; 0 before.
    virtual unsigned int getResponseTime() const;
    /// Who we are towards the sender of a first request. By default the master profile.
    virtual std::shared_ptr<UserProfile> selectUASUserProfile(const SipMessage& request);

    AppDialogSetHandle getHandle() const;
    DialogSetId dialogSetId() const;
    std::shared_ptr<UserProfile> getUserProfile() const;
    /// True in the destructor when the whole dialog layer went.
    bool isDeletedByShutdown() const { return mDeletedByShutdown; }

protected:
    DialogUsageManager& mDum;

private:
    friend class DialogSet;
    friend class DumCore;
    DialogSet* mSet = nullptr;  ///< null before the first request, and in the end
    bool mDeletedByShutdown = false;
};

/// The application's side of one dialog. The dialog layer owns it.
class AppDialog : public Handled {
public:
    explicit AppDialog(DialogUsageManager& dum);
    virtual ~AppDialog();
    AppDialog(const AppDialog&) = delete;
    AppDialog& operator=(const AppDialog&) = delete;

    AppDialogHandle getHandle() const;
    AppDialogSetHandle getAppDialogSet() const;
    DialogId dialogId() const;
    InviteSessionHandle inviteSession() const;
    std::vector<ClientSubscriptionHandle> clientSubscriptions() const;

    /// What later requests of this dialog carry as Contact.
    NameAddr getLocalContact() const;
    void setLocalContact(const NameAddr& contact);
    /// The peer has moved and could not say so: later requests go to this host.
    void setRemoteHost(const Data& host);

protected:
    DialogUsageManager& mDum;

private:
    friend class DialogSet;
    Dialog* mDialog = nullptr;
};

class AppDialogSetFactory {
public:
    virtual ~AppDialogSetFactory() = default;
    /// The status that refuses a request outside a dialog; 0 when there is nothing against it.
    virtual int objection(const SipMessage& /*request*/) const { return 0; }
    /// For every request outside a dialog. Null refuses it, but for NOTIFY and OPTIONS, which then
    /// get a plain AppDialogSet.
    virtual std::unique_ptr<AppDialogSet> createAppDialogSet(DialogUsageManager& dum,
                                                             const SipMessage& request) = 0;
};

}  // namespace resip
