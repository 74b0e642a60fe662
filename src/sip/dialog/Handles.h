/*
 * Gives each usage and application object of the dialog layer a handle type of its own, so that
 * headers can pass handles around without including the classes behind them.
 */
#pragma once

#include "base/Handle.h"

namespace resip {

// Declarations are enough here, since an alias does not instantiate `Handle`; code that calls
// through a handle still needs the full class.
class AppDialog;
class AppDialogSet;
// Its handle is a distinct type from that of its base `InviteSession`, which lets
// `InviteSessionHandler` overload `onConnected` on the two.
class ClientInviteSession;
class ClientOutOfDialogReq;
class ClientPagerMessage;
class ClientPublication;
class ClientRegistration;
class ClientSubscription;
class InviteSession;
class ServerInviteSession;
class ServerOutOfDialogReq;
class ServerPagerMessage;
class ServerSubscription;

using AppDialogHandle = Handle<AppDialog>;
using AppDialogSetHandle = Handle<AppDialogSet>;
using ClientInviteSessionHandle = Handle<ClientInviteSession>;
using ClientOutOfDialogReqHandle = Handle<ClientOutOfDialogReq>;
using ClientPagerMessageHandle = Handle<ClientPagerMessage>;
using ClientPublicationHandle = Handle<ClientPublication>;
using ClientRegistrationHandle = Handle<ClientRegistration>;
using ClientSubscriptionHandle = Handle<ClientSubscription>;
using InviteSessionHandle = Handle<InviteSession>;
using ServerInviteSessionHandle = Handle<ServerInviteSession>;
using ServerOutOfDialogReqHandle = Handle<ServerOutOfDialogReq>;
using ServerPagerMessageHandle = Handle<ServerPagerMessage>;
using ServerSubscriptionHandle = Handle<ServerSubscription>;

}  // namespace resip
