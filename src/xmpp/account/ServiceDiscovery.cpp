/*
 * Asks the server for its features and for the services on it, then asks each of those services in
 * turn. Open questions are counted, and discovery is complete when none is left or when the time
 * is up. Observers hear of each result as it comes, and then of the completion; after that the
 * waiting work runs. A token that lives until the next reset keeps answers to an earlier login
 * from being counted or stored.
 */
#include "ServiceDiscovery.h"

#include <algorithm>

#include "base/LogSubsystem.h"

namespace Orvane::XmppAccount {
namespace {

/// Some service never answers; the others need not wait for it.
constexpr std::uint32_t kPatienceMs = 10'000;

Xmpp::Element query(const Xmpp::Jid& to, const char* ns) {
    Xmpp::Element iq("iq");
    return iq.set("type", "get").set("to", to.text()).add(Xmpp::Element("query", ns));
}

}  // namespace

void ServiceDiscovery::start(Xmpp::Stream& stream) {
    // `reset` would clear this list, so it is put aside and then put back.
    auto waiting = std::move(mWaiting);  // since before the login
    reset();
    mWaiting = std::move(waiting);
    mStream = &stream;
    mServer = Xmpp::Jid(stream.address().domain());
    mState = State::Running;
    // Must exist before the first question, as `ask` binds each answer to it.
    mLife = std::make_shared<int>();
    mTimeout.expires_from_now(kPatienceMs);
    mTimeout.async_wait(this, 0, nullptr);
    askInfo(mServer);
    // Its other features are not the server's own.
    ask(query(stream.address().bare(), Xmpp::kDiscoInfo), [this](const Xmpp::Element& answer) {
        mAccountHasPush = Xmpp::DiscoInfo::read(answer).has(Xmpp::XMLNS_PUSH);
    });
}

void ServiceDiscovery::reset() {
    mTimeout.cancel();
    mLife.reset();
    mStream = nullptr;
    mState = State::Idle;
    mPending = 0;
    mAccountHasPush = false;
    mFound.clear();
    mWaiting.clear();
}

template <typename Take>
void ServiceDiscovery::ask(Xmpp::Element iq, Take take) {
    // Two questions go out at the start. The server's answer lowers the count to 1, and asking for
    // its items raises it to 2 again.
    ++mPending;
    const std::weak_ptr<int> life = mLife;
    mStream->ask(std::move(iq), [this, life, take](const Xmpp::Element& answer) {
        if (life.expired()) return;
        --mPending;
        // Runs before the count is tested, since it may ask further questions that have to hold
        // completion back.
        take(answer);
        // The token is looked at again because `take` calls observers, and one of them may have
        // caused a reset.
        if (mPending == 0 && !life.expired()) complete();
    });
}

void ServiceDiscovery::askInfo(const Xmpp::Jid& service) {
    ask(query(service, Xmpp::kDiscoInfo),
        [=, this](const Xmpp::Element& answer) { takeInfo(service, answer); });
}

void ServiceDiscovery::takeInfo(const Xmpp::Jid& service, const Xmpp::Element& answer) {
    // A service that fails is not entered among those found, but its answer has been counted, so
    // it holds up nobody.
    if (answer.attribute("type") != "result") {
        LOG_AT(Info, LogSubsystem::XMPP_ACCOUNT,
               "Disco error: handle=" << mAccount << " from=" << service
                                      << " gloox error=" << errorCondition(answer));
        return;
    }
    const Xmpp::DiscoInfo& info = mFound[service] = Xmpp::DiscoInfo::read(answer);
    // Only the server is asked for items; services are not searched for services of their own.
    if (service == mServer && info.has(Xmpp::kDiscoItems)) {
        ask(query(mServer, Xmpp::kDiscoItems), [this](const Xmpp::Element& items) {
            for (const auto& item : items.child("query", Xmpp::kDiscoItems).children()) {
                const Xmpp::Jid jid(item.attribute("jid"));
                // An item with a node is a part of some address, not a service to be asked by
                // address alone.
                if (jid && item.attribute("node").empty()) askInfo(jid);
            }
        });
    }
    // `info` refers into the map, which a reset by an observer would empty during the loop.
    const Xmpp::DiscoInfo copy = info;
    for (XmppDiscoObserver* observer : std::vector(mObservers)) {
        observer->onServiceDiscovered(service, copy);
    }
}

void ServiceDiscovery::complete() {
    mTimeout.cancel();
    // Set before anybody is told, so that work handed to `whenComplete` from a callback runs at
    // once.
    mState = State::Complete;
    for (XmppDiscoObserver* observer : std::vector(mObservers)) {
        observer->onServiceDiscoveryCompleted();
    }
    // The list is emptied first, so work that adds to it or resets it does not disturb the loop.
    for (const auto& work : std::exchange(mWaiting, {})) work();
}

bool ServiceDiscovery::serverHas(const std::string& feature) const {
    const auto server = mFound.find(mServer);
    return server != mFound.end() && server->second.has(feature);
}

void ServiceDiscovery::whenComplete(std::function<void()> work) {
    if (isComplete()) return work();
    mWaiting.push_back(std::move(work));
}

void ServiceDiscovery::addObserver(XmppDiscoObserver* observer) {
    // Registering twice has no effect, and the results are not told again either.
    if (!observer || std::count(mObservers.begin(), mObservers.end(), observer)) return;
    mObservers.push_back(observer);
    // A copy, as the observer may cause changes to the map while it is called.
    for (const auto& [service, info] : std::map(mFound)) {
        observer->onServiceDiscovered(service, info);
    }
    if (isComplete()) observer->onServiceDiscoveryCompleted();
}

void ServiceDiscovery::removeObserver(XmppDiscoObserver* observer) {
    std::erase(mObservers, observer);
}

}  // namespace Orvane::XmppAccount
