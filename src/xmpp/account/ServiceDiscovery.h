#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "XmppAccountObserver.h"
#include "reactor/DeadlineTimer.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppAccount {

/// What an account's server and the services on it can do, found anew at each login.
class ServiceDiscovery final : private resip::DeadlineTimerHandler {
public:
    ServiceDiscovery(resip::Reactor* worker, unsigned int account)
        : mAccount(account), mTimeout(worker) {}

    void start(Xmpp::Stream& stream);
    /// Forgets all. Who waits hears nothing.
    void reset();

    bool isComplete() const { return mState == State::Complete; }
    /// The server itself, not a service on it.
    bool serverHas(const std::string& feature) const;
    /// XEP-0357 has servers announce push at the address of the account; some do it at their own.
    bool hasPush() const { return mAccountHasPush || serverHas(Xmpp::XMLNS_PUSH); }
    const std::map<Xmpp::Jid, Xmpp::DiscoInfo>& found() const { return mFound; }

    /// Runs `work` as soon as discovery is complete: now, if it is; never, if the account
    /// disconnects before.
    void whenComplete(std::function<void()> work);

    /// Tells at once what has been found already.
    void addObserver(XmppDiscoObserver* observer);
    void removeObserver(XmppDiscoObserver* observer);

private:
    enum class State { Idle, Running, Complete };

    template <typename Take>
    void ask(Xmpp::Element iq, Take take);
    void askInfo(const Xmpp::Jid& service);
    void takeInfo(const Xmpp::Jid& service, const Xmpp::Element& answer);
    void complete();
    void onTimer(unsigned short, void*) override { complete(); }

    const unsigned int mAccount;  ///< for the log
    resip::DeadlineTimer mTimeout;
    Xmpp::Stream* mStream = nullptr;
    State mState = State::Idle;
    int mPending = 0;  ///< answers that are still to come
    std::map<Xmpp::Jid, Xmpp::DiscoInfo> mFound;
    Xmpp::Jid mServer;
    bool mAccountHasPush = false;
    std::vector<XmppDiscoObserver*> mObservers;
    std::vector<std::function<void()>> mWaiting;
    std::shared_ptr<int> mLife;  ///< until `reset`, for the answers that come later
};

}  // namespace Orvane::XmppAccount
