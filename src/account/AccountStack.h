#pragma once

#include <orvane/SipAccountHandler.h>

#include <memory>

#include "AccountTransports.h"
#include "ConnectivityProbes.h"
#include "Nat64Lookup.h"
#include "ServerHosts.h"
#include "TransportHold.h"
#include "UnsolicitedNotifyHandler.h"
#include "ZMDialogDnsResultManager.h"
#include "ZMInviteHandlerSelector.h"
#include "ZMOptionsPingManager.h"
#include "ZMPagerMessageHandler.h"
#include "dns/DnsStub.h"
#include "net/StunClient.h"
#include "reactor/ReactorEventHandler.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/transaction/SipStack.h"

namespace Orvane {
namespace SipAccount {

class Account;
class Backlog;
class SipAccountImpl;

/// The SIP stack and the dialog layer of an account, made from its settings and driven by the
/// phone's worker. There is one from enable until the account has shut down.
class AccountStack final : private resip::ReactorEventHandler {
public:
    struct Certificates {
        std::uint16_t sources;
        resip::Data folder;
    };
    /// Throws when ciphers, TLS version or certificates are of no use.
    static std::unique_ptr<resip::BaseSecurity> makeSecurity(const SipAccountImpl& account,
                                                             const Certificates& certificates);

    /// Throws when the settings' transports cannot be had.
    AccountStack(SipAccountImpl& account, std::unique_ptr<resip::BaseSecurity> security);
    ~AccountStack() override;

    ZMInviteHandlerSelector& inviteHandlers() noexcept { return mInviteHandlers; }
    ZMPagerMessageHandler& pagerHandlers() noexcept { return mPagerHandlers; }
    StunClient& stunClient() noexcept { return mStunClient; }

    /// Calls `done` once it is known whether there is a NAT64 gateway; at once when that does not
    /// matter.
    void findNat64(std::function<void()> done);
    /// None when the account does without: it has no IPv6, or its settings do not want that.
    std::optional<resip::Nat64Prefix> nat64Prefix() const;
    /// The IPv4 address that servers behind a NAT64 gateway hear in place of our own, which would
    /// mean nothing to them. "" when there is no such gateway.
    resip::Data nat64Source() const;
    /// The registrar does not tell under which address it knows us: later requests have this one,
    /// if `server` is behind such a gateway, or else their own.
    void overrideContactBehindNat64(const resip::Tuple& server);
    /// The registrar cannot be reached: perhaps the NAT64 gateway is another one now, or the name
    /// servers were not there to tell of it.
    void findNat64Anew();
    /// Changes messages on their way out as settings and network want it now.
    void decorateMessages();

    /// Whose stack it is.
    Account& account() const noexcept;

    /// From now on the worker drives it.
    void run();

    /// Looks for every server anew, and for the name servers too. Records stay with `keepCache`.
    void resetDns(bool keepCache);
    /// What was learned of names stays good, however old, until `unfreezeDns`.
    void freezeDns();
    void unfreezeDns();

    /// Sends an OPTIONS to that very server, marked with `mark`, and gives back its Call-ID.
    resip::Data probe(const resip::Tuple& server, resip::ExtensionHeader mark,
                      std::uint32_t maxForwards);
    /// The next REGISTER is challenged again; nothing else is.
    void forgetCredentials();
    /// The account is in another status now.
    void onStatus(SipAccountStatusChangedEvent::Status status);

    /// Of the last connection.
    SipTLSConnectionInfo tlsInfo() const;
    /// user@host
    resip::Data addressOfRecord() const;

    resip::SipStack& sip() noexcept { return mSip; }
    const std::shared_ptr<resip::DialogUsageManager>& dum() const noexcept { return mDum; }
    std::shared_ptr<resip::MasterProfile> profile() const { return mDum->getMasterProfile(); }
    AccountTransports& transports() noexcept { return mTransports; }
    TransportHold& transportHold() noexcept { return mTransportHold; }
    ConnectivityProbes& probes() noexcept { return mProbes; }
    ServerHosts& serverHosts() noexcept { return mServerHosts; }
    std::shared_ptr<const Backlog> backlog() const { return mBacklog; }
    ZMDialogDnsResultManager& failover() noexcept { return mFailover; }

private:
    static constexpr int kFreezeKey = 1;

    void process(resip::FdSet& fds) override;
    void buildFdSet(resip::FdSet& fds) override { mSip.buildFdSet(fds); }
    std::uint32_t timeTillNext() override;
    const char* name() const override { return "SipAccountImpl"; }

    SipAccountImpl& mAccount;
    ZMInviteHandlerSelector mInviteHandlers;
    ZMPagerMessageHandler mPagerHandlers;
    resip::SipStack mSip;
    std::shared_ptr<resip::DialogUsageManager> mDum;  ///< features hold it too
    resip::ClientAuthManager* mAuth;                  ///< belongs to it
    AccountTransports mTransports;
    ServerHosts mServerHosts;
    std::shared_ptr<Backlog> mBacklog;
    TransportHold mTransportHold{mTransports};
    ConnectivityProbes mProbes;
    UnsolicitedNotifyHandler mNotifies;
    ZMOptionsPingManager mPing;
    ZMDialogDnsResultManager mFailover;
    std::unique_ptr<Nat64Lookup> mNat64Lookup;
    StunClient mStunClient;
    bool mRuns = false;
};

}  // namespace SipAccount
}  // namespace Orvane
