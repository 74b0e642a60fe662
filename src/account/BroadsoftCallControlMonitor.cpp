/*
 * Lets a "talk" or "hold" NOTIFY pass through the dialog layer as an INFO. On the way in, process
 * rewrites the request and notes its transaction id in mChanged; on the way out, the response with
 * that id gets its old CSeq method back, so that it fits the NOTIFY the server sent. Other
 * messages pass as they are.
 */
#include "BroadsoftCallControlMonitor.h"

#include "base/LogSubsystem.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SipMessage.h"

namespace Orvane {

using resip::SipMessage;

namespace {

bool isCallControl(const SipMessage& message) {
    if (!message.isRequest() || message.method() != resip::NOTIFY ||
        !message.isWellFormed(resip::h_Event)) {
        return false;
    }
    const resip::Data event(message.header(resip::h_Event).value());
    return event.equalsNoCase("talk") || event.equalsNoCase("hold");
}

// The sequence number stays. SIP wants the method in CSeq to equal that of the request line, so
// both have to change together.
void setSequenceMethod(SipMessage& message, resip::MethodTypes method) {
    message.header(resip::h_CSeq) = resip::CSeq(message.header(resip::h_CSeq).sequence(), method);
}

}  // namespace

resip::DumFeature::ProcessingResult BroadsoftCallControlMonitor::process(resip::Message* message) {
    if (auto* const sip = dynamic_cast<SipMessage*>(message)) {
        if (isCallControl(*sip)) {
            changeToInfo(*sip);
        } else if (sip->isResponse() && mChanged.erase(sip->getTransactionId())) {
            // The erase above both asks and forgets, so an id serves for one response.
            setSequenceMethod(*sip, resip::NOTIFY);
        }
    }
    return ProcessingResult::FeatureDone;
}

void BroadsoftCallControlMonitor::changeToInfo(SipMessage& notify) {
    const resip::Data event(std::as_const(notify).header(resip::h_Event).value());
    // A NOTIFY that fits no session stays a NOTIFY, and its id is not noted, so its answer is left
    // alone too.
    if (!mDum.findSession(resip::DialogId(notify)).isValid()) {
        LOG_AT(Info, LogSubsystem::SIP_CALL,
               "BroadWorks 3PCC " << event << " event did not match existing dialog");
        return;
    }
    LOG_AT(Debug, LogSubsystem::SIP_CALL,
           "BroadWorks 3PCC " << event << " matched existing dialog");
    mChanged.insert(notify.getTransactionId());
    notify.header(resip::h_RequestLine).setMethod(resip::INFO);
    setSequenceMethod(notify, resip::INFO);
}

}  // namespace Orvane
