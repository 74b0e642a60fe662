#pragma once

#include <orvane/DovrinAccountHandler.h>
#include <orvane/Result.h>
#include <orvane/Vector.h>
#include <orvane/WebSocketSettings.h>

namespace Orvane {

class Phone;

namespace DOVRIN::Account {

/// The names are also the keys of the settings' JSON form.
struct DovrinAccountSettings {
    WebSocket::WebSocketSettings wsSettings;  ///< where the service is: see `decodeJoinUrl`
    orv::string group;
    orv::string userName;  ///< "": the service asks for no login
    orv::string password;
    orv::string displayName;   ///< for the other participants
    orv::string xmppUserName;  ///< of the user's chat account
    /// Joins the last conference again once the account is back after a change of the network.
    bool autoSubscribeAfterNetworkChange = false;
};

/// Accounts of the conferencing service. What can be done with conferences stands in
/// DovrinConferenceManager.
///
///     settings.wsSettings.webSocketURL = "wss://conference.example.org/join";
///     const auto account = accounts->create();
///     accounts->configureDefaultAccountSettings(account, settings);
///     accounts->setHandler(account, &handler);
///     conferences->setHandler(account, &handler);
///     accounts->enable(account);  // then `process`, again and again
///
/// An account that is enabled keeps its line to the service alive and comes back by itself. What
/// was asked before the line broke gets no answer any more: after each Connected ask, and
/// subscribe, again.
///
/// Any thread may call. Calls return at once, with 0, and are carried out in their order. One for
/// an account that does not exist does nothing.
class ORVANE_API DovrinAccountManager {
public:
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kBlockingModeNonBlocking = -1;
    /// What `process` returns once the phone ends.
    static constexpr int kAccountModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static DovrinAccountManager* getInterface(Phone* phone);

    /// A new account, disconnected and without settings.
    virtual DovrinAccountHandle create() = 0;
    /// In force at once, but for what concerns the line and the login: from the next connection on.
    /// Without a URL the line stays as it was configured before.
    virtual int configureDefaultAccountSettings(DovrinAccountHandle account,
                                                const DovrinAccountSettings& settings) = 0;
    /// Does nothing: settings need no further call.
    virtual int applySettings(DovrinAccountHandle account) = 0;
    /// Adds the accounts of a JSON document to `accounts`:
    ///
    ///     {"dovrinAccount": [{"dovrinAccountSettings": {"userName": "alice"}}]}
    ///
    /// What is missing, or of another kind than its field, keeps the default. kFailed if there is
    /// no such list.
    virtual int decodeProvisioningResponse(const orv::string& document,
                                           orv::vector<DovrinAccountSettings>& accounts) = 0;
    /// In any state. Its handlers hear no more of it.
    virtual int destroy(DovrinAccountHandle account) = 0;

    /// An account has one handler; as long as it is there, another is refused with `onError`. Null
    /// removes it, on the thread that calls `process`: the events so far are delivered, and the
    /// handler is out of use when this returns; kFailed without such an account.
    virtual int setHandler(DovrinAccountHandle account, DovrinAccountHandler* handler) = 0;

    // An account that is not Disconnected, or Disconnected already, tells `onError` so.
    virtual int enable(DovrinAccountHandle account) = 0;
    virtual int disable(DovrinAccountHandle account) = 0;

    /// Takes a join link apart: https://example.org:8443/join/FIRST/SECOND. Besides "https" and
    /// "http" it may begin with `scheme`, or with "dovrin" if that is "". `secure` chooses "wss" or
    /// "ws" for `webSocketURL`. False for anything else, and then nothing is written.
    virtual bool decodeJoinUrl(const orv::string& url, const orv::string& scheme,
                               const bool& secure, orv::string& webSocketURL, orv::string& server,
                               int& port, orv::string& secondSegment,
                               orv::string& firstSegment) = 0;
    virtual bool decodeJoinUrl(const orv::string& url, const bool& secure,
                               orv::string& webSocketURL, orv::string& server, int& port,
                               orv::string& secondSegment, orv::string& firstSegment) = 0;

    /// Whether the line may be closed while nobody uses it: the account is then Suspended until
    /// something is asked of it, which fails. Asked again once it is Connected, that will work.
    virtual int setSuspendable(DovrinAccountHandle account, bool suspendable) = 0;

    /// Runs the handlers of accounts and conferences, which Phone::process does not; the timeouts
    /// are the same.
    virtual int process(int timeout) = 0;
    /// Has `function(context)` called by `process`.
    virtual void postToProcessThread(void (*function)(void*), void* context) = 0;

protected:
    virtual ~DovrinAccountManager() = default;
};

}  // namespace DOVRIN::Account
}  // namespace Orvane
