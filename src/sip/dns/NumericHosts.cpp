// Finds numeric hosts alone. The resolver takes the place of this whole file.
#include "DnsResult.h"
#include "DnsStub.h"
#include "TupleMarkManager.h"
#include "base/Clock.h"
namespace resip {
// Empty, but it must be defined before the destructor below, because unique_ptr can only delete a
// complete type.
class DnsStub::Impl {};
DnsStub::DnsStub(const DnsSettings&, std::function<void(int)>, AsyncProcessHandler*) {}
DnsStub::~DnsStub() = default;
void DnsStub::buildFdSet(FdSet&) {}
void DnsStub::process(FdSet&) {}
// The largest value the type holds: process has no work to wait for.
std::uint32_t DnsStub::getTimeTillNextProcessMS() const {
    return 0xFFFFFFFF;
}
void DnsStub::clearCache() {}
class DnsResult::Impl {
public:
    std::deque<Tuple> r;
    std::vector<DnsSrvRecord> s;
    Data t;
};
DnsResult::DnsResult(std::shared_ptr<DnsStub>, TupleMarkManager&, const TransportCapabilities&,
                     Listener&)
    : mImpl(new Impl) {}
DnsResult::~DnsResult() = default;
// The result is there on return and the listener is not called. A host that does not parse as an
// address adds nothing, so state then says Finished. Without a known transport parameter it takes
// UDP, and without a port 5060, whatever the transport.
void DnsResult::lookup(const Uri& u) {
    auto type = toTransportType(u.param("transport"));
    if (type == TransportType::UNKNOWN) type = TransportType::UDP;
    if (auto a = GenericIPAddress::parse(u.host(), u.port() ? u.port() : 5060))
        mImpl->r.push_back(Tuple(*a, type));
}
// Follows the queue alone: Available while an address is left, Finished before lookup and after
// the last next.
DnsResult::State DnsResult::state() const {
    return mImpl->r.empty() ? State::Finished : State::Available;
}
// Call it only while state is Available, since front on an empty deque is undefined. The tuple is
// copied before pop_front destroys it.
Tuple DnsResult::next() {
    Tuple t = mImpl->r.front();
    mImpl->r.pop_front();
    return t;
}
std::size_t DnsResult::alternatives() const {
    return mImpl->r.size();
}
const std::deque<Tuple>& DnsResult::untriedTuples() const {
    return mImpl->r;
}
const std::vector<DnsSrvRecord>& DnsResult::srvRecords() const {
    return mImpl->s;
}
std::vector<Tuple> DnsResult::greyListed() const {
    return {};
}
const Data& DnsResult::target() const {
    return mImpl->t;
}
TransportType DnsResult::transport() const {
    return TransportType::UDP;
}
int DnsResult::port() const {
    return 0;
}
const Data& DnsResult::srvTarget() const {
    return mImpl->t;
}
std::ostream& operator<<(std::ostream& o, const DnsSrvRecord& r) {
    return o << r.target;
}
void TupleMarkManager::mark(const Tuple& t, Mark m, std::uint64_t ms) {
    mMarks[t] = {m, Clock::monoMs() + ms};
}
TupleMarkManager::Mark TupleMarkManager::markOf(const Tuple&) const {
    return Mark::None;
}
}  // namespace resip
