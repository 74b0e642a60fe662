/*
 * Puts DNS, transports and the transaction controller behind one interface and passes most calls
 * straight on to them. A round of work runs DNS, then sockets, then transactions, then delayed
 * messages, and the stack tells its owner which descriptors to watch and how long to wait. What it
 * adds itself is the choice of transport class, the list of its own domains, the queue of delayed
 * messages and the order in which everything is taken down.
 */
#include "SipStack.h"

#include "TransactionController.h"
#include "base/Log.h"
#include "sip/transport/TcpTransport.h"
#include "sip/transport/TlsTransport.h"
#include "sip/transport/UdpTransport.h"

namespace resip {

class SipStack::Impl {
public:
    explicit Impl(SipStackOptions options)
        : dns(std::make_shared<DnsStub>(
              DnsStub::DnsSettings{options.nameServers, options.useSystemNameServers,
                                   options.lookUpIpv6, 0, 0},
              nullptr, options.wakeUp)),
          security(std::move(options.security)),
          wakeUp(options.wakeUp),
          controller(std::move(options.sockets), dns) {
        // Done while the stack is built, so before any TLS transport can be added.
        if (security) security->preload();
    }

    std::unique_ptr<Transport> makeTransport(TransportType type, const Tuple& address,
                                             const TransportOptions& options);

    struct Delayed {
        std::unique_ptr<Message> message;
        TransactionUser* user;
    };
    struct Domain {
        Data host;
        // 0 stands for any port.
        int port;
    };

    // The order of the members matters: the controller is built from dns, so dns has to come
    // before it. Destruction runs the other way, with the delayed messages going before the
    // controller.
    const std::shared_ptr<DnsStub> dns;
    const std::unique_ptr<BaseSecurity> security;  ///< outlives the transports
    AsyncProcessHandler* const wakeUp;
    TransactionController controller;
    TimerQueue<Delayed> delayed;
    std::vector<Domain> domains;
};

std::unique_ptr<Transport> SipStack::Impl::makeTransport(TransportType type, const Tuple& address,
                                                         const TransportOptions& options) {
    auto& selector = controller.selector();
    switch (type) {
        case TransportType::UDP:
            return std::make_unique<UdpTransport>(address, options, controller, selector.hooks());
        case TransportType::TCP:
            return std::make_unique<TcpTransport>(address, options, controller, selector.hooks());
        case TransportType::TLS:
            // Has to come first, because the TLS transport takes the security object by
            // dereferencing this pointer.
            if (!security) throw Transport::Exception("TLS without a security object");
            return std::make_unique<TlsTransport>(address, options, controller, selector.hooks(),
                                                  *security);
        default:
            throw Transport::Exception("no such transport: " + Data(transportName(type)));
    }
}

SipStack::SipStack(SipStackOptions options) : mImpl(std::make_unique<Impl>(std::move(options))) {}

SipStack::~SipStack() {
    // Holds the stub past the Impl, so the controller and its transports are gone before DNS is
    // stopped.
    const auto dns = mImpl->dns;
    mImpl.reset();
    dns->stop();  // others may still hold it
}

// ---- Driving it

void SipStack::buildFdSet(FdSet& fds) {
    mImpl->controller.selector().buildFdSet(fds);
    mImpl->dns->buildFdSet(fds);
}

void SipStack::process(FdSet& fds) {
    mImpl->dns->process(fds);
    // Failures that transports report to the controller in this step are only noted there; the
    // next call works them off in the same round.
    mImpl->controller.selector().process(fds);
    mImpl->controller.process();
    mImpl->delayed.process([this](Impl::Delayed& delayed) {
        // The pointer may be stale after the wait. It is only compared with the registered users
        // until one matches, and without a match the message is dropped.
        if (mImpl->controller.hasUser(delayed.user)) delayed.user->post(std::move(delayed.message));
    });
}

std::uint32_t SipStack::getTimeTillNextProcessMS() const {
    // The nearest of the deadlines wins. An empty timer queue reports 0xFFFFFFFF and so never
    // shortens the wait, while noted failures make the controller report 0.
    return std::min({mImpl->controller.getTimeTillNextProcessMS(),
                     mImpl->controller.selector().getTimeTillNextProcessMS(),
                     mImpl->dns->getTimeTillNextProcessMS(), mImpl->delayed.untilNext()});
}

// ---- Transports

Transport* SipStack::addTransport(TransportType type, int port, IpVersion version,
                                  const TransportOptions& options) {
    // Only used when the options name no interface; otherwise the version plays no part in the
    // address.
    const char* const any = version == IpVersion::V4 ? "0.0.0.0" : "::";
    const Data address = options.interfaceText.empty() ? Data(any) : options.interfaceText;
    // The transport is made before add is called, so an exception from making it leaves the
    // selector as it was.
    return mImpl->controller.selector().add(
        mImpl->makeTransport(type, Tuple(address, port, type), options));
}

void SipStack::closeConnections(Transport* transport) {
    transport->closeConnections();
}

void SipStack::closeConnection(const Tuple& flow) {
    // Goes by the flow key alone and asks each transport in turn, so a key has to stand for one
    // connection across all of them.
    for (const auto& transport : mImpl->controller.selector().transports()) {
        transport->closeConnection(flow.flowKey());
    }
}

void SipStack::bindToAddress(Transport* transport, const Data& address) {
    transport->bindToAddress(address);
}

void SipStack::setTransportInUse(Transport* transport, bool inUse) {
    transport->setInUse(inUse);
}

bool SipStack::isTransportInUse(const Transport* transport) const {
    return transport->isInUse();
}

void SipStack::setPreferIpv6(bool prefer) {
    mImpl->controller.setPreferIpv6(prefer);
}
bool SipStack::preferIpv6() const {
    return mImpl->controller.preferIpv6();
}

void SipStack::resetTransports() {
    const auto report = [this] {
        LOG_AT(Info, Subsystem::RESIP,
               "SipStack::resetTransports(): mPorts.size: "
                   << mImpl->controller.selector().transports().size()
                   << " mDomains.size: " << mImpl->domains.size());
    };
    // The state is logged on success and on a Transport::Exception, which then goes on to the
    // caller. Other exceptions pass without the log line.
    try {
        mImpl->controller.selector().resetTransports();
    } catch (const Transport::Exception&) {
        report();
        throw;
    }
    report();
}

void SipStack::forgetRoutes() {
    mImpl->controller.selector().forgetRoutes();
}

void SipStack::setOutsideAddress(const GenericIPAddress& address) {
    mImpl->controller.selector().setOutsideAddress(address);
}

void SipStack::addAlias(const Data& host, int port) {
    LOG_AT(Info, Subsystem::RESIP, "Adding domain alias: " << host << ":" << port);
    mImpl->domains.push_back({host, port});
}

bool SipStack::isMyDomain(const Data& host, int port) const {
    for (const auto& domain : mImpl->domains) {
        // Port 0 on either side fits everything: an alias with port 5060 accepts 5060 and 0 but
        // not 5070, and an alias with port 0 accepts all three.
        if (domain.host.equalsNoCase(host) && (!domain.port || !port || domain.port == port)) {
            return true;
        }
    }
    // Past the aliases only a literal address can be ours. A name is not looked up.
    const auto address = GenericIPAddress::parse(host);
    if (!address) return false;
    for (const auto& transport : mImpl->controller.selector().transports()) {
        if (port && transport->port() != port) continue;
        const Tuple& own = transport->tuple();
        // A transport on the wildcard address has no single address to compare with, so a literal
        // address counts as ours once the port fits. Otherwise the texts have to be equal.
        if (own.isAnyAddress() || own.addressText() == host) return true;
    }
    return false;
}

// ---- Messages

void SipStack::registerTransactionUser(TransactionUser& user) {
    mImpl->controller.addUser(user);
}
void SipStack::unregisterTransactionUser(TransactionUser& user) {
    // Delayed messages for this user stay in the queue and are dropped when they fall due.
    mImpl->controller.removeUser(user);
}

void SipStack::send(std::unique_ptr<SipMessage> message, TransactionUser* user) {
    mImpl->controller.send(std::move(message), user);
}

void SipStack::respond(SipMessage& response) {
    mImpl->controller.respond(response);
}

void SipStack::ignore(const SipMessage& request) {
    mImpl->controller.ignore(request);
}

void SipStack::sendRaw(const Tuple& destination, std::string_view bytes) {
    // The bytes belong to no transaction, hence the empty key: the controller notes no failure for
    // it, so no user hears of one.
    mImpl->controller.selector().retransmit(destination, bytes, {});
}

void SipStack::postMS(std::unique_ptr<Message> message, std::uint32_t ms, TransactionUser* user) {
    // The queue rounds the time up: 1000 ms gives a step of 16 (1000 / 32 = 31, rounded down to a
    // power of two), so the message may come up to 15 ms late even when the thread is punctual.
    mImpl->delayed.add(ms, {std::move(message), user});
}

// ----

AsyncProcessHandler* SipStack::wakeUp() const {
    return mImpl->wakeUp;
}

BaseSecurity* SipStack::security() const {
    return mImpl->security.get();
}

std::shared_ptr<DnsStub> SipStack::dnsStub() const {
    // A holder may keep the stub longer than the stack lives, but it has been stopped by then.
    return mImpl->dns;
}

void SipStack::clearDnsCache() {
    mImpl->dns->clearCache();  // the marks follow it
}

void SipStack::setRfc5626Version(int version) {
    mImpl->controller.setRfc5626Version(version);
}
int SipStack::rfc5626Version() const {
    return mImpl->controller.rfc5626Version();
}

}  // namespace resip
