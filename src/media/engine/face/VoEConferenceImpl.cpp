/*
 * Puts channels into conferences and takes them out again, in two independent ways. Ordinary
 * conferences are joined by id and group number, while passthrough links a receiving channel to a
 * sending one. Each method traces the call, checks that its channels exist and then hands over to
 * the conference or passthrough object in the core, which holds the membership.
 */
#include "VoEConferenceImpl.h"

#include "base/trace/Trace.h"

namespace webrtc {
inline namespace engine {

int VoEConferenceImpl::AddToConference(int id, bool on, int group) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", id,
                 "VoEConference::AddToConference(channel=%d, enable=%d)", id, on);
    const auto channel = mCore.channel(id, "AddToConference");
    if (!channel) return -1;
    if (on) {
        mCore.conference.join(id, group);
    } else {
        // The group is not looked at here: a channel leaves by its id alone.
        mCore.conference.leave(id);
    }
    return 0;
}

int VoEConferenceImpl::AddToPassthruConference(int receive, int send) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", receive,
                 "VoEConference::AddToPassthruConference(recv_channel=%d, send_channel=%d)",
                 receive, send);
    const auto receiver = mCore.channel(receive, "AddToPassthruConference");
    // Both lookups run before either result is tested, so a wrong receive id does not keep the
    // send id from being checked. The link is made only if both exist.
    const auto sender = mCore.channel(send, "AddToPassthruConference", "send channel");
    if (!receiver || !sender) return -1;
    mCore.passthrough.add(*receiver, *sender);
    return 0;
}

int VoEConferenceImpl::RemoveFromPassthruConference(int receive, int send) {
    Trace::write(TraceKind::ApiCall, "VoiceEngine", receive,
                 "VoEConference::RemoveFromPassthruConference(recv_channel=%d, send_channel=%d)",
                 receive, send);
    const auto receiver = mCore.channel(receive, "RemoveFromPassthruConference");
    const auto sender = mCore.channel(send, "RemoveFromPassthruConference", "send channel");
    if (!receiver || !sender) return -1;
    mCore.passthrough.remove(*receiver, *sender);
    return 0;
}

}  // namespace engine
}  // namespace webrtc
