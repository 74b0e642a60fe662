#include "TransactionUser.h"

#include <ostream>

namespace resip {

std::ostream& TransactionTerminated::encodeBrief(std::ostream& out) const {
    return out << "TransactionTerminated: tid=" << mTransactionId;
}

std::ostream& FlowMessage::encodeBrief(std::ostream& out) const {
    return out << "FlowMessage: " << mFlow;
}

}  // namespace resip
