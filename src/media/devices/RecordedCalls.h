#pragma once

namespace Orvane {
namespace Recording {

/// The calls of a phone, as far as recorders care. The phone knows them as
/// "SipAVConversationManagerInterface". Worker only.
class RecordedCalls {
public:
    /// From now on the recorder hears the call, with each of its audio streams, later ones too:
    /// `VoEFile::AddChannelToFileRecorder`. The number is the engine's own of the recorder.
    virtual void addConversationToRecorder(int recorder, unsigned int conversation) = 0;
    virtual void removeConversationFromRecorder(int recorder, unsigned int conversation) = 0;

protected:
    ~RecordedCalls() = default;
};

}  // namespace Recording
}  // namespace Orvane
