#pragma once

#include "base/Clock.h"
#include "sip/message/SipMessage.h"
#include "sip/transaction/DnsResultDataMessage.h"
#include "sip/transaction/SipStack.h"

namespace resip {

/// A stack on a port of this host, with a user that keeps what it hears.
class Peer final : public TransactionUser {
public:
    explicit Peer(SipStackOptions options = {}, TransportType type = TransportType::UDP,
                  const TransportOptions& transportOptions = local())
        : stack(std::move(options)) {
        stack.registerTransactionUser(*this);
        // Port 0 asks for a free one; request() reads the real one from the transport's tuple.
        transport = stack.addTransport(type, 0, IpVersion::V4, transportOptions);
    }
    // The stack holds a reference to this object, so it is taken back before the members go.
    ~Peer() override { stack.unregisterTransactionUser(*this); }

    static TransportOptions local() {
        TransportOptions options;
        options.interfaceText = "127.0.0.1";
        return options;
    }
    const Data& name() const override { return mName; }
    bool wantsTerminations() const override { return true; }

    std::unique_ptr<SipMessage> request(MethodTypes method, const Peer& to) const {
        return request(method, to.transport->tuple());
    }
    std::unique_ptr<SipMessage> request(MethodTypes method, const Tuple& to) const {
        auto request = std::make_unique<SipMessage>();
        request->header(h_RequestLine).setMethod(method);
        Uri uri("sip:127.0.0.1:" + std::to_string(to.getPort()));
        // UDP is the default for a sip URI, so only other transports are named.
        if (to.getType() != TransportType::UDP) {
            uri.setParam("transport", transportParameter(to.getType()));
        }
        request->header(h_RequestLine).setUri(uri);
        request->header(h_Vias).push_back(Via());
        // The counter is shared by all peers of the process. Call-ID, From tag and CSeq number are
        // the same in every request, so the branch is what keeps the transactions apart.
        request->header(h_Vias).front().setBranch("z9hG4bK" + std::to_string(++mBranches));
        request->header(h_From).setUri(Uri("sip:a@example.com"));
        request->header(h_From).setParam("tag", "a");
        request->header(h_To).setUri(Uri("sip:b@example.com"));
        request->header(h_CallID).setValue("call");
        request->header(h_CSeq) = CSeq(1, method);
        return request;
    }

    /// The next SIP message, or null. Counts the connections that ended before it.
    std::unique_ptr<SipMessage> next() {
        while (auto message = mFifo.getNext(-1)) {
            if (dynamic_cast<ConnectionTerminated*>(message.get())) ++terminations;
            if (auto* sip = dynamic_cast<SipMessage*>(message.get())) {
                // The queue's pointer gives up the object before the new one takes it, so it has
                // one owner. Messages of other kinds are dropped, but for the DNS report.
                message.release();
                return std::unique_ptr<SipMessage>(sip);
            }
            if (dynamic_cast<DnsResultDataMessage*>(message.get())) report = std::move(message);
        }
        return nullptr;
    }

    SipStack stack;
    Transport* transport;
    int terminations = 0;
    std::unique_ptr<Message> report;  ///< the last about DNS

private:
    const Data mName = "Peer";
    static inline int mBranches = 0;
};

/// Drives both until one of them has a message, or `ms` have passed.
inline std::unique_ptr<SipMessage> await(Peer& whom, Peer& other, int ms = 2000) {
    // Only a message for `whom` ends the wait; those for `other` stay in its queue for a later
    // call. Both may be the same peer, when the far end is not a Peer.
    const auto deadline = Clock::monoMs() + static_cast<std::uint64_t>(ms);
    while (Clock::monoMs() < deadline) {
        FdSet fds;
        std::uint32_t wait = 20;
        for (Peer* peer : {&whom, &other}) {
            peer->stack.buildFdSet(fds);
            wait = std::min(wait, peer->stack.getTimeTillNextProcessMS());
        }
        fds.wait(static_cast<int>(wait));
        for (Peer* peer : {&whom, &other}) peer->stack.process(fds);
        if (auto message = whom.next()) return message;
    }
    return nullptr;
}

// Null gives 0, so a missing answer fails a comparison instead of crashing. Anything else must be
// a response.
inline int status(const std::unique_ptr<SipMessage>& response) {
    return response ? response->header(h_StatusLine).statusCode() : 0;
}

}  // namespace resip
