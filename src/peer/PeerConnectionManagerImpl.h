#pragma once

#include <orvane/CompletionQueue.h>
#include <orvane/PeerConnectionEventManager.h>

#include "InactivityMonitor.h"
#include "MediaStatisticsLog.h"
#include "PeerAudio.h"
#include "PeerSounds.h"
#include "media/session/AVOfferAnswerSession.h"
#include "phone/PhoneInterface.h"

namespace Orvane {
namespace PeerConnection {

/// One peer connection. Phone's worker; `close` comes before the destructor.
class PeerConnectionManagerImpl final : private recon::AVOfferAnswerSession::Listener {
public:
    PeerConnectionManagerImpl(PeerConnectionHandle handle, PeerEvents& events,
                              PhoneInterface& phone,
                              std::shared_ptr<webrtc_recon::MediaStackImpl> stack,
                              flowmanager::FlowManager& flows);
    ~PeerConnectionManagerImpl();

    // What cannot be done, the application hears as an error.

    void setSettings(const PeerConnectionSettings& settings);
    void configureMedia(MediaStreamHandle medium, const PeerConnectionMediaInfo& info);
    void createOffer();
    void createAnswer();
    enum class Side { Local, Remote };
    /// With a webhook, the result goes there; an error to nobody else.
    void setDescription(Side side, const SessionDescription& description,
                        const orv::string& webhook);

    using Receivers = int (recon::AVOfferAnswerSession::*)(const resip::SdpContents& receiver);
    /// Adds, removes or pauses further receivers of our sound.
    void change(const char* name, Receivers change, const SessionDescription& receivers);

    void pauseAudioReceive(bool paused) { mSession->pauseAudioReceive(paused); }
    void pauseSend(bool paused) { mSession->pauseSend(paused); }
    void setCloseAudioDeviceDelay(int ms);

    PeerSounds& sounds() { return *mSounds; }
    InactivityMonitor& monitor() { return mMonitor; }
    MediaStatisticsLog& statistics() { return mStatistics; }
    PeerAudio& audio() { return mAudio; }

    /// All that is known of it, for readers of event queues.
    PeerConnectionSnapshot snapshot() const;

private:
    void onSdpReady(recon::AVOfferAnswerSession::SdpType type,
                    const resip::SdpContents& sdp) override;
    void onMediaStreamReady(bool fromLocalDescription, bool fromRemoteDescription) override;
    void onMediaStreamUsable(const resip::Data& name) override;
    void onMediaStreamFailed(const resip::Data& name,
                             recon::AVOfferAnswerSession::StreamFailure failure) override;
    void onPeerLeft() override;

    void fail(ErrorEvent::Reason reason, const orv::string& text);
    /// Unless our address is chosen or in use: takes one that leads to the peer.
    void reach(const resip::SdpContents& offer);
    bool configure(MediaStreamHandle medium, const PeerConnectionMediaInfo& info);
    /// Those that are in use.
    orv::vector<PeerConnectionMediaInfo> mediaInUse() const;

    const PeerConnectionHandle mHandle;
    PeerEvents& mEvents;
    PhoneInterface& mPhone;
    const std::shared_ptr<webrtc_recon::MediaStackImpl> mStack;

    PeerConnectionSettings mSettings;
    SessionDescription mLocal, mRemote;  ///< as they were set last
    orv::string mError;                  ///< the latest
    int mCloseDeviceDelayMs = 0;

    MediaTable mMedia;
    const std::shared_ptr<recon::AVOfferAnswerSession> mSession;
    std::shared_ptr<PeerSounds> mSounds;
    InactivityMonitor mMonitor;
    MediaStatisticsLog mStatistics;
    PeerAudio mAudio;
};

}  // namespace PeerConnection
}  // namespace Orvane
