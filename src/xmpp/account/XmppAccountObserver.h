#pragma once

#include "xmpp/stream/DiscoInfo.h"

namespace Orvane::XmppAccount {

class XmppAccountImpl;

/// A feature of one account, on the phone's worker. It signs up with
/// `XmppAccountImpl::registerAccountObserver`, at any time: on an account that is connected already
/// it hears `onWillConnect` and `onDidConnect` at once.
class XmppAccountObserver {
public:
    /// `account.stream()` is new: subscribe to what you want to hear on it. What you subscribed to
    /// before has ended with the stream before.
    virtual void onWillConnect(XmppAccountImpl& account) = 0;
    /// Everything can be sent. Not repeated when a stream is resumed.
    virtual void onDidConnect(XmppAccountImpl& account) = 0;
    /// Settings are new for which the account does not connect anew.
    virtual void onSettingsChanged(XmppAccountImpl& /*account*/) {}
    /// Somebody else has the account from now on: what is known of the former user is not for him.
    virtual void onUserChanged(XmppAccountImpl& /*account*/) {}
    /// The account disconnects by itself, and can still send.
    virtual void onWillDisconnect(XmppAccountImpl& account) = 0;
    /// The session is over, or the attempt to begin one: follows each `onWillConnect`. What the
    /// server has not acknowledged is lost; Stream::isWaiting still knows it.
    virtual void onDidDisconnect(XmppAccountImpl& account) = 0;
    /// The account ends. Unregister.
    virtual void onDestroy(XmppAccountImpl& account) = 0;
    /// See Stream::isWaiting for what the server still lacks.
    virtual void onStreamManagementAck(XmppAccountImpl& /*account*/) {}

protected:
    ~XmppAccountObserver() = default;
};

/// Hears what the server and its services offer. `XmppAccountImpl::registerDiscoObserver` tells
/// what has been found already.
class XmppDiscoObserver {
public:
    virtual void onServiceDiscovered(const Xmpp::Jid& service, const Xmpp::DiscoInfo& info) = 0;
    /// May come more than once.
    virtual void onServiceDiscoveryCompleted() = 0;

protected:
    ~XmppDiscoObserver() = default;
};

}  // namespace Orvane::XmppAccount
