#include "StreamHostRace.h"

#include "base/BaseException.h"
#include "base/LogSubsystem.h"

namespace Orvane::XmppFileTransfer {

StreamHostRace::StreamHostRace(resip::Reactor& reactor, std::vector<StreamHost> hosts,
                               Handler& handler)
    : mReactor(reactor), mHandler(handler), mHosts(std::move(hosts)), mNews(&reactor) {
    mReactor.watch(mRace.descriptor(), this);
    for (std::size_t i = 0; i < mHosts.size(); ++i) {
        const StreamHost& host = mHosts[i];
        if (host.host.empty() || host.port <= 0) continue;
        LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
               "connecting to stream host - jid: " << host.jid << ", host: " << host.host
                                                   << ", port: " << host.port);
        if (const auto address = resip::GenericIPAddress::parse(host.host, host.port)) {
            mRace.add(*address, i);
        } else {
            lookup(i);
        }
    }
    if (isOver()) tellSoon();
}

StreamHostRace::~StreamHostRace() {
    mReactor.unwatch(mRace.descriptor());
    if (mDns) mReactor.unregisterEventHandler(this);
}

std::optional<StreamHostRace::Connected> StreamHostRace::take() {
    const auto connected = mRace.take();
    if (!connected) return std::nullopt;
    return Connected{connected->socket, mHosts[connected->tag]};
}

void StreamHostRace::lookup(std::size_t host) {
    if (!mDns) {
        try {
            mDns = std::make_unique<resip::DnsStub>(resip::DnsStub::DnsSettings(), nullptr,
                                                    &mReactor.interruptor());
        } catch (const resip::BaseException& error) {
            LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER, "No DNS: " << error.message());
            return;
        }
        mReactor.registerEventHandler(this);
    }
    mLookups += 2;
    const resip::Data name(mHosts[host].host);
    mDns->lookup<resip::DnsHostRecord>(name, resip::DnsStub::Xmpp, this, host);
    mDns->lookup<resip::DnsAAAARecord>(name, resip::DnsStub::Xmpp, this, host);
}

template <typename Record>
void StreamHostRace::takeAddresses(const resip::DnsAnswer<Record>& answer) {
    --mLookups;
    for (const Record& record : answer.records) {
        resip::GenericIPAddress address = record.address;
        address.setPort(mHosts[answer.tag].port);
        mRace.add(address, answer.tag);
    }
    if (isOver()) tellSoon();
}

/// Not from inside the resolver, which goes with this.
void StreamHostRace::tellSoon() {
    mNews.expires_from_now(0);
    mNews.async_wait(this, 0, nullptr);
}

void StreamHostRace::onReadable() {
    mRace.process();
    mHandler.onRaceNews();
}

}  // namespace Orvane::XmppFileTransfer
