#pragma once

#include <orvane/AbsentManager.h>
#include <orvane/String.h>

namespace Orvane::XmppAgent {

/// Not available: `getInterface` answers null.
class ORVANE_API XmppAgentManager {
public:
    static XmppAgentManager* getInterface(Phone* phone);
    /// "xmppagent"
    static const orv::string& getServiceId();

    virtual int queryXmppRegistrationList() { return 0; }

protected:
    virtual ~XmppAgentManager() = default;
};

ORVANE_ABSENT_MANAGER(XmppAgentManagerJsonProxy, Phone);

}  // namespace Orvane::XmppAgent
