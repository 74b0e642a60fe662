#pragma once

#include <functional>
#include <map>
#include <set>
#include <vector>

#include "XmppAccountObserver.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::XmppAccount {

/// What an account's server and the services on it can do, found anew at each log-in.
class ServiceDiscovery final : private resip::DeadlineTimerHandler {
public:
    explicit ServiceDiscovery(resip::Reactor* worker) : mTimeout(worker) {}

    void start(Xmpp::Stream& stream);
    /// Forgets all; who waits hears nothing.
    void reset();

    bool isComplete() const { return mState != State::Running; }
    /// Of the server itself.
    bool serverHas(const std::string& feature) const;
    /// The first service of this kind: ("conference", "text"). Empty when there is none.
    Xmpp::Jid findService(std::string_view category, std::string_view type) const;

    /// Runs `work` as soon as discovery is complete: now, if it is.
    void whenComplete(std::function<void()> work);

    /// Tells at once what has been found already.
    void addObserver(XmppDiscoObserver* observer);
    void removeObserver(XmppDiscoObserver* observer);

private:
    enum class State { Idle, Running, Complete };

    void askInfo(const Xmpp::Jid& service, bool isServer);
    void takeInfo(const Xmpp::Jid& service, bool isServer, const Xmpp::Element& answer);
    void takeItems(const Xmpp::Element& answer);
    void checkComplete();
    void complete();
    void onTimer(unsigned short, void*) override { complete(); }

    resip::DeadlineTimer mTimeout;
    Xmpp::Stream* mStream = nullptr;
    State mState = State::Idle;
    int mPending = 0;
    std::map<Xmpp::Jid, Xmpp::DiscoInfo> mFound;
    Xmpp::Jid mServer;
    std::vector<XmppDiscoObserver*> mObservers;
    std::vector<std::function<void()>> mWaiting;
    std::shared_ptr<int> mLife;  ///< answers of a former stream find another one
};

}  // namespace Orvane::XmppAccount
