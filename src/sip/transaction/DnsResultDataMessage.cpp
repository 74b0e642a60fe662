/*
 * Copies what a DnsResult holds into a message and writes it as text. The constructor reads the
 * result once through its getters, so later look-ups or calls of `next` don't change the message.
 * Both encoders share `encodeHead`; `encode` adds the three lists, which `encodeBrief` leaves out.
 */
#include "DnsResultDataMessage.h"

#include <ostream>

namespace resip {
namespace {

template <typename List>
void writeList(std::ostream& out, const char* name, const List& list) {
    out << " " << name << "=([";
    // Empty before the first item only, so two items give `=([a, b])` and an empty list `=([])`.
    const char* separator = "";
    for (const auto& item : list) {
        out << separator << item;
        separator = ", ";
    }
    out << "])";
}

}  // namespace

DnsResultDataMessage::DnsResultDataMessage(Data transactionId, bool isClient, MethodTypes method,
                                           const DnsResult* result)
    : mTid(std::move(transactionId)), mIsClient(isClient), mMethod(method) {
    // Without a result the members keep their defaults: Available, empty lists, port 0. Available
    // then doesn't mean that there is an address.
    if (!result) return;
    mType = result->state();
    mResults = result->untriedTuples();
    mSrvResults.assign(result->srvRecords().begin(), result->srvRecords().end());
    mGreyList = result->greyListed();
    mTarget = result->target();
    mTransport = result->transport();
    mPort = result->port();
    mSrvHostTarget = result->srvTarget();
}

std::ostream& DnsResultDataMessage::encodeHead(std::ostream& out) const {
    return out << " DnsResultDataMessage: tid=" << mTid << " type=" << mType
               << " target=" << mTarget << " transport=" << transportName(mTransport)
               << " port=" << mPort << " srv-host-target=" << mSrvHostTarget;
}

std::ostream& DnsResultDataMessage::encode(std::ostream& out) const {
    encodeHead(out << (mIsClient ? "Client" : "Server"));
    writeList(out, "results", mResults);
    writeList(out, "srv-results", mSrvResults);
    writeList(out, "grey-list", mGreyList);
    return out;
}

std::ostream& DnsResultDataMessage::encodeBrief(std::ostream& out) const {
    return encodeHead(out << (mIsClient ? "Client " : "Server "));
}

}  // namespace resip
