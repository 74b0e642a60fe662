#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/Result.h>
#include <orvane/SipAccountHandler.h>

namespace Orvane {

class Phone;

namespace SipAccount {

/// The SIP accounts of a phone.
///
///     const auto account = accounts->create(settings);
///     accounts->setHandler(account, &handler);
///     accounts->enable(account);
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order on the
/// phone's own thread. An account that does not exist is reported to the phone's error handler.
/// Accounts follow the network when the phone watches it: see Phone::initialize.
///
/// Messages and other features join an account while it is disabled: set their handlers before you
/// enable it.
class ORVANE_API SipAccountManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    /// What `process` returns once the phone ends.
    static constexpr int kAccountModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static SipAccountManager* getInterface(Phone* phone);

    // ---- Accounts

    /// A new account, disabled. The phone must have been initialized.
    virtual SipAccountHandle create(const SipAccountSettings& settings) = 0;
    /// One without settings: configure and apply them before you enable it.
    virtual SipAccountHandle create() = 0;

    /// New settings, in force after `applySettings`.
    virtual int configureDefaultAccountSettings(SipAccountHandle account,
                                                const SipAccountSettings& settings) = 0;
    /// Others, for as long as the phone is on a network of this kind.
    virtual int configureTransportAccountSettings(SipAccountHandle account,
                                                  const SipAccountSettings& settings,
                                                  NetworkTransport transport) = 0;
    /// An enabled account registers anew if it has to, which ends its calls: for another
    /// `displayName`, too. One that is not registered does so for any change. One that could not
    /// start (Status_Failure) also wants `enable`.
    virtual int applySettings(SipAccountHandle account) = 0;

    /// Unregisters first. The account's handler hears of that and can be removed afterwards.
    virtual int destroy(SipAccountHandle account) = 0;

    /// Replaces the handler. To remove it, pass null, on the thread that calls `process`: the
    /// events so far are delivered, and the handler is out of use when this returns.
    virtual int setHandler(SipAccountHandle account, SipAccountHandler* handler) = 0;

    /// Registers. Without a network this waits for one, which Status_Unregistered tells with
    /// Reason_No_Network. To ask a server again that has refused the account, disable it first.
    virtual int enable(SipAccountHandle account) = 0;
    /// Unregisters, once the last call is over. With `force` at once: calls end.
    virtual int disable(SipAccountHandle account, bool force) = 0;
    /// Does nothing when the registration lasts `seconds`, and a minute more, without that.
    virtual int requestRegistrationRefresh(SipAccountHandle account, unsigned int seconds) = 0;

    /// Keeps the account disabled on networks of this kind. kFailed for TransportNone.
    virtual int setNetworkRestriction(SipAccountHandle account, NetworkTransport transport,
                                      bool restricted) = 0;

    // ---- The timers of SIP transactions (RFC 3261, table 4), in milliseconds. They hold for every
    // phone of the process; 0 changes nothing.

    virtual void setT1(unsigned int ms) = 0;
    virtual void setT2(unsigned int ms) = 0;
    virtual void setT4(unsigned int ms) = 0;
    virtual void setTD(unsigned int ms) = 0;
    virtual void setTF(unsigned int ms) = 0;
    /// Timers B and H.
    virtual void setSipTransactionTimeout(unsigned int ms) = 0;
    virtual unsigned int getT1() = 0;
    virtual unsigned int getT2() = 0;
    virtual unsigned int getT4() = 0;
    virtual unsigned int getTD() = 0;
    virtual unsigned int getTF() = 0;

    // ---- Events

    /// Runs the account handlers alone: see Phone::process.
    virtual int process(int timeoutMs) = 0;
    virtual void interruptProcess() = 0;
    /// Calls `hook` once, on the phone's own thread.
    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;

    /// An account keeps its first handler until that is removed with null, which waits until the
    /// handler is out of use.
    virtual int setAdornmentHandler(SipAccountHandle account,
                                    SipAccountAdornmentHandler* handler) = 0;
    /// To be called by the handler, while it runs. A header that the message has is replaced.
    virtual int adornMessage(SipAccountHandle account, unsigned int messageId,
                             const orv::vector<SipHeader>& headers) = 0;

    /// Adds the accounts of a JSON document to `accounts`:
    ///
    ///     {"sipAccount": [{"sipAccountSettings": {"username": "alice", "domain": "example.org"}}]}
    ///
    /// The keys are the names of the fields. What is missing, or of another kind than its field,
    /// keeps the default. kFailed if there is no such list.
    virtual int decodeProvisioningResponse(const orv::string& document,
                                           orv::vector<SipAccountSettings>& accounts) = 0;

protected:
    virtual ~SipAccountManager() = default;
};

}  // namespace SipAccount
}  // namespace Orvane
