#pragma once

namespace webrtc {
inline namespace engine {

class VideoEngine;
class VoiceEngine;

/// Channels, and what starts and stops them. Starting what runs and stopping what stands returns 0.
class ViEBase {
public:
    /// Null for null.
    static ViEBase* GetInterface(VideoEngine* engine);

    virtual int Init() = 0;

    /// The engine whose sound is kept in step with the pictures. Null before it ends.
    virtual int SetVoiceEngine(VoiceEngine* engine) = 0;

    /// 0, 1, 2 and so on; no number comes twice in one engine.
    virtual int CreateChannel(int& channel) = 0;
    virtual int DeleteChannel(int channel) = 0;

    virtual int StartSend(int channel) = 0;
    /// A later start continues the same RTP stream.
    virtual int StopSend(int channel) = 0;
    virtual int StartReceive(int channel) = 0;
    virtual int StopReceive(int channel) = 0;

    /// Why the latest call failed. Any thread.
    virtual int LastError() = 0;

protected:
    ~ViEBase() = default;
};

}  // namespace engine
}  // namespace webrtc
