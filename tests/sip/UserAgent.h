/*
 * Builds a complete SIP endpoint on a loopback port and pumps one or more of them from the calling
 * thread. Construction opens the transport and fills the profile; a test then calls the dialog
 * layer directly and passes its agents to the pump, which waits on their sockets and processes
 * them by turns until a condition holds. Between two pump calls the agents stand still, so a test
 * can look at their state.
 */
#pragma once

#include <functional>
#include <memory>

#include "base/Clock.h"
#include "sip/dialog/ClientAuthManager.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/message/SipMessage.h"
#include "sip/transaction/SipStack.h"

namespace resip {

/// A whole user agent on a port of 127.0.0.1, driven by the test.
class UserAgent {
public:
    explicit UserAgent(TransportType type = TransportType::UDP, SipStackOptions stackOptions = {})
        : stack(std::make_unique<SipStack>(std::move(stackOptions))) {
        TransportOptions options;
        options.interfaceText = "127.0.0.1";
        // Port 0 lets the system choose a free port; address() reads the real one back from the
        // transport.
        transport = stack->addTransport(type, 0, IpVersion::V4, options);
        profile = dum->getMasterProfile();
        profile->setDefaultFrom(NameAddr("\"Alice\" <sip:alice@example.com>"));
        profile->setUserAgent("test");
        dum->setClientAuthManager(std::make_unique<ClientAuthManager>());
    }
    ~UserAgent() {
        dum.reset();
        stack.reset();
    }

    /// Forgets everything, as after a crash, but for its profile and its port.
    void restart() {
        dum.reset();
        dum = std::make_unique<DialogUsageManager>(*stack);
        dum->setMasterProfile(profile);
        dum->setClientAuthManager(std::make_unique<ClientAuthManager>());
    }

    NameAddr address() const {
        return NameAddr("<sip:alice@127.0.0.1:" + std::to_string(transport->port()) + ">");
    }

    std::unique_ptr<SipStack> stack;
    // Needs the stack at construction, so it must stay declared after it.
    std::unique_ptr<DialogUsageManager> dum = std::make_unique<DialogUsageManager>(*stack);
    std::shared_ptr<MasterProfile> profile;
    Transport* transport;
};

/// Drives the agents until `done` says so. False when that takes longer than `ms`.
inline bool drive(std::initializer_list<UserAgent*> agents, const std::function<bool()>& done,
                  int ms = 5000) {
    const auto deadline = Clock::monoMs() + static_cast<std::uint64_t>(ms);
    while (!done()) {
        if (Clock::monoMs() > deadline) return false;
        FdSet fds;
        // At most 20 ms pass before `done` and the deadline are looked at again, even on silent
        // sockets.
        std::uint32_t wait = 20;
        for (UserAgent* agent : agents) {
            if (!agent->stack) continue;
            agent->stack->buildFdSet(fds);
            wait = std::min(wait, agent->stack->getTimeTillNextProcessMS());
        }
        fds.wait(static_cast<int>(wait));
        for (UserAgent* agent : agents) {
            if (agent->stack) agent->stack->process(fds);
            while (agent->dum && agent->dum->process()) {
            }
        }
    }
    return true;
}

}  // namespace resip
