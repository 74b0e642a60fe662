#pragma once

#include <orvane/SipConversationHandler.h>

#include <optional>

namespace webrtc_recon {
class MediaStackImpl;
class RtpStreamImpl;
}  // namespace webrtc_recon

namespace Orvane {
namespace SipConversation {

class CallStreams;
class CallVideo;

/// How well a call is heard: the engine's figures, and what they come to. On the phone's worker.
class CallStatistics {
public:
    struct Choice {
        bool network = true;
        bool jitter = false;
        bool remote = false;  ///< what the peer reports
    };
    /// Once in three seconds.
    bool isDue();
    /// Nothing when there is neither sound nor picture.
    std::optional<ConversationStatisticsUpdatedEvent> collect(const CallStreams& streams,
                                                              const CallVideo& video,
                                                              webrtc_recon::MediaStackImpl& stack,
                                                              const Choice& choice);

    /// To be told before a call moves to streams that count from 0: it goes on counting.
    void carryOver(const CallStreams& streams, const CallVideo& video,
                   webrtc_recon::MediaStackImpl& stack);

    /// Losses in 1/256 of either side.
    struct Figures {
        unsigned lossHere = 0;
        unsigned lossThere = 0;
        unsigned received = 0;
        unsigned sent = 0;
        std::int64_t rttMs = 0;
        unsigned staleLooks = 0;  ///< in a row that have found nothing new
    };
    static CallQuality rate(const Figures& figures);

private:
    void collect(const webrtc_recon::RtpStreamImpl& stream, webrtc_recon::MediaStackImpl& stack,
                 const Choice& choice, ConversationStatisticsUpdatedEvent& event);
    void rate(const AudioStatistics& local, const RemoteAudioStatistics& remote);
    void log(const ConversationStatisticsUpdatedEvent& event) const;

    std::uint64_t mNextMs = 0;
    ConversationStatistics mEarlier;  ///< of the streams before, as they ended
    CallQuality mQuality = CallQuality_Unknown;
    unsigned mReceived = 0;
    std::uint64_t mLastRtcp = 0;
    unsigned mStaleLooks = 0;
};

}  // namespace SipConversation
}  // namespace Orvane
