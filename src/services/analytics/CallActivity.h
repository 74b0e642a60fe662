#pragma once

#include <orvane/NetworkChangeManager.h>
#include <orvane/SipConversationHandler.h>

#include <map>
#include <memory>

#include "UsageReport.h"

namespace Orvane {
namespace Analytics {

// What reports want to know of the events of a call. Times are in seconds since 1970.

struct CallBegin {
    std::string account;
    SipConversation::ConversationType type = SipConversation::ConversationType_Incoming;
    std::string remoteAddress;
};

struct CallMedia {
    std::string audioInCodec, audioOutCodec;
    bool isEncrypted = false;
    std::optional<VideoItem> videoIn, videoOut;
    bool localHold = false, remoteHold = false;
};

struct CallFigures {
    bool hasHeard = false;  ///< a packet of the peer's sound
    bool isPoor = false;
    std::optional<std::pair<int, int>> seen;  ///< width and height of the peer's picture
};

struct CallEnd {
    SipConversation::ConversationEndReason reason = SipConversation::ConversationEndReason_Unknown;
    unsigned responseCode = 0;
    std::string qualityReport;
    NetworkTransport network = TransportNone;
    std::int64_t time = 0;
};

/// A call, from its first event on. Reports that tell of it hold on to it.
struct Call {
    CallBegin begin;
    CallItem item;
    CallMedia media;
    CallFigures figures;
    bool isConnected = false;
    bool isEnded = false;
    bool wasHeld = false;  ///< by us
    bool wasTransferred = false;
    bool wasRecorded = false;
};
using CallPtr = std::shared_ptr<Call>;

/// Follows the phone's calls, and writes down what reports say of them.
class CallActivity {
public:
    using Handle = SipConversation::SipConversationHandle;

    void begin(Handle call, CallBegin begin);
    void setMedia(Handle call, CallMedia media);
    void setFigures(Handle call, CallFigures figures);
    /// These may come before the call itself begins.
    void setTransferred(Handle call) { at(call).wasTransferred = true; }
    void setRecorded(Handle call) { at(call).wasRecorded = true; }

    /// Null, here and below, when no report has to hear of it: the call began before anybody
    /// listened, was connected already, or ended as nobody's failure.
    CallPtr connect(Handle call, const std::string& remoteAddress, std::int64_t time);
    CallPtr end(Handle call, const CallEnd& end);

    std::vector<CallPtr> connected() const;
    /// Drops what came of calls that have not begun since.
    void forgetAnnounced();

    void setAddressChanged(std::int64_t time) { mAddressChanged = time; }
    void setCamera(std::string name) { mCamera = std::move(name); }

private:
    Call& at(Handle call);
    CallPtr find(Handle call) const;
    void show(Call& call) const;
    void noteConference(const Call& call) const;

    std::map<Handle, CallPtr> mCalls;  ///< that have not ended
    std::int64_t mAddressChanged = 0;
    std::string mCamera;
};

}  // namespace Analytics
}  // namespace Orvane
