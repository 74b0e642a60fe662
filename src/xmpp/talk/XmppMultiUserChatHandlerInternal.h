#pragma once

#include "XmppMultiUserChatRecords.h"
#include "phone/events/HandlerCall.h"

namespace Orvane::XmppMultiUserChat {

/// For modules of the library, with `XmppMultiUserChatManagerInterface::addSdkObserver`: also hears
/// of each new room handle. One that is an XmppMultiUserChatSyncHandler too is called on the
/// phone's worker, the others with the application's handlers.
class XmppMultiUserChatHandlerInternal : public XmppMultiUserChatHandler {
public:
    virtual int onCreateMultiUserChatResult(XmppMultiUserChatHandle,
                                            const XmppMultiUserChatCreatedResultEvent&) = 0;
};

/// For those who follow what is said in rooms: nobody may forget that messages are taken back.
class XmppMultiUserChatHandlerStub : public XmppMultiUserChatHandlerInternal {
public:
    void onMultiUserChatNewMessageRetraction(
        XmppMultiUserChatHandle, const MultiUserChatNewMessageRetractionEvent&) override = 0;
    int onCreateMultiUserChatResult(XmppMultiUserChatHandle,
                                    const XmppMultiUserChatCreatedResultEvent&) override {
        return 0;
    }
};

using XmppMultiUserChatSyncHandler = EventSyncHandlerBase;

}  // namespace Orvane::XmppMultiUserChat
