#pragma once

#include <atomic>

#include "PeerConnectionManagerImpl.h"
#include "ResolveHelper.h"
#include "phone/events/AppHandlers.h"

namespace Orvane {
namespace Media {
class MediaManagerInterface;
}

namespace PeerConnection {

/// The module behind PeerConnectionManager: it numbers the connections and finds them again.
class PeerConnectionManagerInterface final : public PeerEvents,
                                             public PeerConnectionManager,
                                             public PeerConnectionManagerInternal,
                                             public PhoneModule {
public:
    explicit PeerConnectionManagerInterface(PhoneInterface* phone);

    // ---- For other modules

    PhoneInterface* phone() const { return mPhone; }
    /// Connections that use this STUN or TURN server then need not look for it. Any thread.
    int preResolveNatTraversalServer(const orv::string& host, int port);
    /// What is known of a connection; nothing but its handle once it is closed. Worker only.
    PeerConnectionSnapshot snapshot(PeerConnectionHandle connection) const;
    /// Of the open ones, by handle. Worker only.
    std::vector<PeerConnectionHandle> connections() const;
    /// The peer is on hold: he hears and sees nothing but music, whatever the descriptions say.
    int hold(PeerConnectionHandle connection, bool held);

    // ---- PeerConnectionManager

    int process(int timeoutMs) override { return PeerEvents::process(timeoutMs); }
    void interruptProcess() override { PeerEvents::interruptProcess(); }
    void setCallbackHook(void (*)(void*), void*) override {}
    PeerConnectionHandle createPeerConnection() override;
    int setHandler(PeerConnectionHandle connection, PeerConnectionHandler* handler) override {
        return mHandlers.set(connection, handler);
    }
    int setDefaultSettings(PeerConnectionHandle connection,
                           const PeerConnectionSettings& settings) override;
    int createOffer(PeerConnectionHandle connection) override;
    int createAnswer(PeerConnectionHandle connection) override;
    int setLocalDescription(PeerConnectionHandle connection, const SessionDescription& description,
                            const orv::string& webhook) override;
    int setLocalDescription(PeerConnectionHandle connection,
                            const SessionDescription& description) override;
    int setRemoteDescription(PeerConnectionHandle connection, const SessionDescription& description,
                             const orv::string& webhook) override;
    int setRemoteDescription(PeerConnectionHandle connection,
                             const SessionDescription& description) override;
    int close(PeerConnectionHandle connection) override;
    MediaStreamHandle createMediaStream() override;
    int configureMedia(PeerConnectionHandle connection, MediaStreamHandle mediaStream,
                       const PeerConnectionMediaInfo& info) override;
    int startWebVideoServer(PeerConnectionHandle connection,
                            MediaStreamHandle mediaStream) override;
    PlaySoundHandle playSound(PeerConnectionHandle connection, const orv::string& resourceUri,
                              bool repeat) override;
    int stopPlaySound(PeerConnectionHandle connection, PlaySoundHandle sound) override;
    int setCloseAudioDeviceDelay(int msecs) override;
    int addAdditionalDestination(PeerConnectionHandle connection,
                                 const SessionDescription& receiver) override;
    int removeAdditionalDestination(PeerConnectionHandle connection,
                                    const SessionDescription& receiver) override;
    int startIncomingMediaInactivityMonitor(PeerConnectionHandle connection) override;
    int stopIncomingMediaInactivityMonitor(PeerConnectionHandle connection) override;
    int startLoggingMediaStatistics(PeerConnectionHandle connection) override;
    int stopLoggingMediaStatistics(PeerConnectionHandle connection) override;
    int pauseAudioReceive(PeerConnectionHandle connection) override;
    int resumeAudioReceive(PeerConnectionHandle connection) override;
    unsigned int addAudioCallback(PeerConnectionHandle connection,
                                  const AudioCallbackConfig& config) override;
    int removeAudioCallback(PeerConnectionHandle connection, unsigned int callbackId) override;

    // ---- PeerConnectionManagerInternal

    int setMediaInactivityTimeoutMsecs(PeerConnectionHandle connection, int msecs) override;
    int setLoggingMediaStatisticsFrequencyMsecs(PeerConnectionHandle connection,
                                                int msecs) override;
    int pauseTxMedia(PeerConnectionHandle connection, const SessionDescription& receiver) override;
    int queryMediaStatistics(PeerConnectionHandle) override { return 0; }
    int logMediaStatistics(PeerConnectionHandle connection) override;

    void Release() override;

private:
    ~PeerConnectionManagerInterface() override = default;

    template <typename Work>
    int post(Work work);
    /// Runs `work` with the connection, or else `orElse`. Without that, an unknown one is only
    /// logged.
    template <typename Work>
    int postTo(PeerConnectionHandle connection, Work work) {
        return postTo(connection, std::move(work), [] {});
    }
    template <typename Work, typename OrElse>
    int postTo(PeerConnectionHandle connection, Work work, OrElse orElse);
    /// For requests whose result the application waits for.
    template <typename Work>
    int postTo(PeerConnectionHandle connection, ErrorEvent::Reason reason, Work work);
    int postDescription(PeerConnectionManagerImpl::Side side, PeerConnectionHandle connection,
                        const SessionDescription& description, const orv::string& webhook);

    void create(PeerConnectionHandle connection);
    void forgetHandler(PeerConnectionHandle connection);

    PhoneInterface* const mPhone;
    const PhoneRef mPhoneRef{mPhone};  ///< a callback may still be running after `Release`
    Media::MediaManagerInterface* const mMediaManager;
    AppHandlers<PeerConnectionHandler> mHandlers{*this, *this};

    // Of the worker
    std::unique_ptr<flowmanager::FlowManager> mFlows;
    std::map<PeerConnectionHandle, std::unique_ptr<PeerConnectionManagerImpl>> mConnections;
    std::unique_ptr<ResolveHelper> mResolver;
    std::unique_ptr<AudioDelivery> mDelivery;  ///< from the first audio callback on
    int mCloseDeviceDelayMs = 0;
    const std::shared_ptr<bool> mLife = std::make_shared<bool>();  ///< for what comes late
};

}  // namespace PeerConnection
}  // namespace Orvane
