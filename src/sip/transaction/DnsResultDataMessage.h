#pragma once

#include <deque>
#include <vector>

#include "DnsResult.h"
#include "sip/message/Message.h"
#include "sip/message/MethodTypes.h"

namespace resip {

/// What a transaction was told by DNS, before it acted on it. A snapshot with copies of everything.
class DnsResultDataMessage final : public TransactionMessage {
public:
    DnsResultDataMessage(Data transactionId, bool isClient, MethodTypes method,
                         const DnsResult* result);

    DnsResult::State mType = DnsResult::State::Available;
    std::deque<Tuple> mResults;  ///< not tried yet, the next one first
    std::vector<SrvTarget> mSrvResults;
    std::vector<Tuple> mGreyList;
    Data mTarget;
    TransportType mTransport = TransportType::UNKNOWN;
    int mPort = 0;
    Data mSrvHostTarget;
    Data mTid;
    bool mIsClient;
    MethodTypes mMethod;  ///< whose destination it is

    const Data& getTransactionId() const override { return mTid; }
    bool isClientTransaction() const override { return mIsClient; }
    std::unique_ptr<Message> clone() const override { return nullptr; }
    std::ostream& encode(std::ostream& out) const override;
    std::ostream& encodeBrief(std::ostream& out) const override;

private:
    std::ostream& encodeHead(std::ostream& out) const;
};

}  // namespace resip
