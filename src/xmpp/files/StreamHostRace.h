#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/ConnectRace.h"
#include "dns/DnsStub.h"
#include "reactor/DeadlineTimer.h"

namespace Orvane::XmppFileTransfer {

/// Somebody through whom a SOCKS5 stream can go: one of its two ends, or a proxy of a server.
struct StreamHost {
    std::string jid;
    std::string host;
    int port = 0;
};

/// Connects to the hosts of an offer side by side, in the order offered. Of one reactor.
class StreamHostRace final : private resip::DnsResultSink,
                             private resip::ReactorEventHandler,
                             private resip::ReactorSocket,
                             private resip::DeadlineTimerHandler {
public:
    /// Hears that there may be something to `take`, or that it is over. May delete the race.
    class Handler {
    public:
        virtual void onRaceNews() = 0;

    protected:
        ~Handler() = default;
    };

    StreamHostRace(resip::Reactor& reactor, std::vector<StreamHost> hosts, Handler& handler);
    ~StreamHostRace() override;

    struct Connected {
        int socket;  ///< its taker closes it
        StreamHost host;
    };
    std::optional<Connected> take();
    bool isOver() const { return mLookups == 0 && mRace.isOver(); }

private:
    void lookup(std::size_t host);
    template <typename Record>
    void takeAddresses(const resip::DnsAnswer<Record>& answer);
    void tellSoon();

    // resip::DnsResultSink
    void onDnsResult(const resip::DnsAnswer<resip::DnsHostRecord>& answer) override {
        takeAddresses(answer);
    }
    void onDnsResult(const resip::DnsAnswer<resip::DnsAAAARecord>& answer) override {
        takeAddresses(answer);
    }
    // resip::ReactorEventHandler, for the resolver
    void process(resip::FdSet& fds) override { mDns->process(fds); }
    void buildFdSet(resip::FdSet& fds) override { mDns->buildFdSet(fds); }
    std::uint32_t timeTillNext() override { return mDns->getTimeTillNextProcessMS(); }
    const char* name() const override { return "StreamHostRace"; }
    // resip::ReactorSocket
    void onReadable() override;
    // resip::DeadlineTimerHandler
    void onTimer(unsigned short, void*) override { mHandler.onRaceNews(); }

    resip::Reactor& mReactor;
    Handler& mHandler;
    const std::vector<StreamHost> mHosts;
    resip::ConnectRace mRace;
    std::unique_ptr<resip::DnsStub> mDns;  ///< null while no host has a name
    int mLookups = 0;
    resip::DeadlineTimer mNews;
};

}  // namespace Orvane::XmppFileTransfer
