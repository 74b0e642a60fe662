#pragma once

#include <benchmark/benchmark.h>

#include "sip/dialog/DialogUsageManager.h"
#include "sip/transaction/SipStack.h"

/// One end of a conversation between two SIP stacks without phones around them.
struct BareStack {
    BareStack() {
        resip::TransportOptions options;
        options.interfaceText = "127.0.0.1";
        port =
            stack.addTransport(resip::TransportType::UDP, 0, resip::IpVersion::V4, options)->port();
        dum.getMasterProfile()->setDefaultFrom(resip::NameAddr("<sip:a@127.0.0.1>"));
    }
    void process(resip::FdSet& fds) {
        stack.process(fds);
        while (dum.process()) {
        }
    }

    resip::SipStack stack{resip::SipStackOptions()};
    resip::DialogUsageManager dum{stack};
    int port;
};

inline resip::NameAddr someoneAt(int port) {
    return resip::NameAddr("<sip:b@127.0.0.1:" + std::to_string(port) + ">");
}

/// Begins so many things with \a begin and lets both ends work until \a done has counted them all.
/// No more than \a atOnce are open at a time.
template <typename Begin, typename Done>
void workBetween(BareStack& one, BareStack& other, int things, int atOnce, Begin begin, Done done) {
    for (int begun = 0; done() < things;) {
        for (; begun < things && begun < done() + atOnce; ++begun) begin();
        resip::FdSet fds;
        one.stack.buildFdSet(fds);
        other.stack.buildFdSet(fds);
        fds.wait(1);
        one.process(fds);
        other.process(fds);
    }
}
