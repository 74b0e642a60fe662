#pragma once

#include <orvane/PeerConnectionHandler.h>

namespace Orvane {

class Phone;

namespace PeerConnection {

/// Sound and pictures with a web page, or with any other WebRTC peer, without SIP. The application
/// carries the descriptions to and fro as it likes. Camera and surfaces are those of the phone.
///
///     const auto pc = peers->createPeerConnection();
///     peers->setHandler(pc, &handler);
///     peers->setDefaultSettings(pc, settings);
///     peers->configureMedia(pc, peers->createMediaStream(), audio);
///
/// To call: `createOffer`, `setLocalDescription` with what `onCreateOfferResult` brings, and
/// `setRemoteDescription` with the peer's answer. To be called: `setRemoteDescription`,
/// `createAnswer`, `setLocalDescription`. Later offers go the same way, from either side.
///
/// In the application:
/// - Browsers need `rtcpMux` and encryption by DTLS, and refuse other offers and answers.
/// - Who may want pictures later configures them from the start, inactive if need be. Once a page
///   has agreed with an application that has sound alone, no camera can join: `onError` says so.
/// - To show our screen, set `videoCaptureDeviceId` and `isScreenshare`, then make an offer.
///   `VideoExt::startScreenshare` shares it.
/// - No event says that the connection stands; an audio callback hears the peer's first sound.
/// - A lost peer says nothing: start the monitor. After a change of network make a new connection.
/// - A TURN server that is started anew forgets its connections, and it refuses credentials that
///   have run out. `onError` then says that there is no path. The next offer or answer finds
///   another, with the credentials that `setDefaultSettings` has brought by then.
/// - Connections and calls of one phone hear each other. A `mixContribution` of 0 keeps one out.
///   Where everybody is connected to everybody, each of them needs it, or all hear themselves.
///
/// In the page:
/// - No candidate can be added later: it waits for `iceGatheringState == "complete"` before it
///   sends its text and, after `restartIce()`, also until the text has candidates.
/// - When both sides offer at the same moment, the application gives way: it takes the page's offer
///   as any other, and makes its own anew. The page ignores ours while its `signalingState` is
///   "have-local-offer": Chromium hears and sees nothing more once it has taken back an offer.
///   An offer that arrives while it is still setting our answer has to wait for that: it is the new
///   one, and comes only once.
/// - It turns a camera off and on with `replaceTrack`. A track that was removed and is added again
///   counts as a second one, and is refused.
/// - With simple-peer it lets the application make the first offer: its own has a data channel, and
///   it closes everything when that is refused. Its "connect" never comes, but "stream" does.
/// - A page that is still "failed" after `restartIce()` offers from a new `RTCPeerConnection`; the
///   connection here stays the same. Firefox needs it if its address changes at the very start.
/// - With `bundlePolicy: "max-bundle"` it gets sound, but no pictures. It must make the first
///   offer, with its candidates, and offer pictures too if the application has configured any.
/// - With "max-compat" Firefox can add a second picture later; otherwise it bundles that.
///
/// With other peers:
/// - When two applications offer at the same moment, one plays the page's part: if both give way,
///   their keys do not fit.
/// - A program with GStreamer that begins anew keeps its certificate, and would hear nothing on the
///   old connection. It needs a new one here as well.
/// - Conference servers bundle everything. With one connection for sound and another for pictures
///   an application gets both.
/// - Data channels and second cameras are refused. Devices with aiortc, or a data channel of
///   GStreamer, then stay "connecting", though sound and pictures come and go.
///
/// Any thread. Calls return at once; what becomes of them, the handler hears.
class ORVANE_API PeerConnectionManager {
public:
    static constexpr int kBlockingModeNonBlocking = -1;
    static constexpr int kBlockingModeInfinite = 0;
    static constexpr int kPeerConnectionModuleDisabled = -1;

    /// Null for a null phone and for one that ends.
    static PeerConnectionManager* getInterface(Phone* phone);

    /// Runs the handlers, and so does Phone::process, which has the same timeouts.
    virtual int process(int timeoutMs) = 0;
    virtual void interruptProcess() = 0;
    virtual void setCallbackHook(void (*hook)(void*), void* context) = 0;  ///< does nothing

    virtual PeerConnectionHandle createPeerConnection() = 0;
    /// Null removes the handler, which is out of use when this returns.
    virtual int setHandler(PeerConnectionHandle connection, PeerConnectionHandler* handler) = 0;
    virtual int setDefaultSettings(PeerConnectionHandle connection,
                                   const PeerConnectionSettings& settings) = 0;

    // ---- Descriptions

    /// Asked again before the result has come, there is one for both.
    virtual int createOffer(PeerConnectionHandle connection) = 0;
    virtual int createAnswer(PeerConnectionHandle connection) = 0;
    /// With a `webhook`, a URI that is registered with the CompletionQueue, the result goes there
    /// as well: the media in use as JSON. An error goes there alone.
    virtual int setLocalDescription(PeerConnectionHandle connection,
                                    const SessionDescription& description,
                                    const orv::string& webhook) = 0;
    virtual int setLocalDescription(PeerConnectionHandle connection,
                                    const SessionDescription& description) = 0;
    virtual int setRemoteDescription(PeerConnectionHandle connection,
                                     const SessionDescription& description,
                                     const orv::string& webhook) = 0;
    virtual int setRemoteDescription(PeerConnectionHandle connection,
                                     const SessionDescription& description) = 0;
    /// The handler is forgotten after the last event that is under way.
    virtual int close(PeerConnectionHandle connection) = 0;

    // ---- Media

    virtual MediaStreamHandle createMediaStream() = 0;
    /// Adds a medium, or changes it; the next offer or answer says so.
    virtual int configureMedia(PeerConnectionHandle connection, MediaStreamHandle mediaStream,
                               const PeerConnectionMediaInfo& info) = 0;
    /// Not supported: `onError` says so.
    virtual int startWebVideoServer(PeerConnectionHandle connection,
                                    MediaStreamHandle mediaStream) = 0;

    /// Plays to the peer, as soon as it can hear it: "tone:5;duration=300", "file:/greeting.wav",
    /// "seq:tone=440,0,300;silence=200" or, until it is stopped, "silence:". Fails before
    /// `setLocalDescription`, since there is no stream yet.
    virtual PlaySoundHandle playSound(PeerConnectionHandle connection,
                                      const orv::string& resourceUri, bool repeat) = 0;
    virtual int stopPlaySound(PeerConnectionHandle connection, PlaySoundHandle sound) = 0;

    /// For how long sound goes on after a stream has ended, so that the device stays open for the
    /// next. For all connections.
    virtual int setCloseAudioDeviceDelay(int msecs) = 0;

    /// Sends the same sound to the audio lines of another description.
    virtual int addAdditionalDestination(PeerConnectionHandle connection,
                                         const SessionDescription& receiver) = 0;
    virtual int removeAdditionalDestination(PeerConnectionHandle connection,
                                            const SessionDescription& receiver) = 0;

    /// `onMediaInactivity` tells when nothing comes on any stream.
    virtual int startIncomingMediaInactivityMonitor(PeerConnectionHandle connection) = 0;
    virtual int stopIncomingMediaInactivityMonitor(PeerConnectionHandle connection) = 0;
    /// Writes what each stream has received into the log, every two seconds; of sound a whole
    /// record.
    virtual int startLoggingMediaStatistics(PeerConnectionHandle connection) = 0;
    virtual int stopLoggingMediaStatistics(PeerConnectionHandle connection) = 0;

    /// Holds for streams that come later, too.
    virtual int pauseAudioReceive(PeerConnectionHandle connection) = 0;
    virtual int resumeAudioReceive(PeerConnectionHandle connection) = 0;

    /// Gives what the peer says to the application, on a thread that only serves such callbacks and
    /// cannot release the phone. Return soon: two to four threads serve all connections, and others
    /// lose sound while a callback waits. 0: the configuration is refused.
    virtual unsigned int addAudioCallback(PeerConnectionHandle connection,
                                          const AudioCallbackConfig& config) = 0;
    /// The callback gets a final call for each stream.
    virtual int removeAudioCallback(PeerConnectionHandle connection, unsigned int callbackId) = 0;

protected:
    virtual ~PeerConnectionManager() = default;
};

}  // namespace PeerConnection
}  // namespace Orvane
