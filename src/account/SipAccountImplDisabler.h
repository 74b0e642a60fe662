#pragma once

namespace Orvane {
namespace SipAccount {

class SipAccountImpl;

/// A feature that cannot let its account go yet holds this. When the last one lets go, the account
/// is disabled if something still restricts it. On the phone's worker.
class SipAccountImplDisabler {
public:
    explicit SipAccountImplDisabler(SipAccountImpl& account) : mAccount(&account) {}
    ~SipAccountImplDisabler();
    SipAccountImplDisabler(const SipAccountImplDisabler&) = delete;
    SipAccountImplDisabler& operator=(const SipAccountImplDisabler&) = delete;

    /// The account has gone, or needs no reminder: nothing will happen.
    void detach() { mAccount = nullptr; }

private:
    SipAccountImpl* mAccount;
};

}  // namespace SipAccount
}  // namespace Orvane
