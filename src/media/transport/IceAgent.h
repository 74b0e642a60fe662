#pragma once

#include <array>
#include <optional>

#include "IceCheckList.h"
#include "reactor/DeadlineTimer.h"

namespace flowmanager {

class FlowImpl;
class MediaStreamImpl;

/// Finds a path for each flow of a stream (RFC 8445). The first one that works is taken; a flow for
/// RTCP looks for its own once the one for RTP has been found. Lives on the stream's reactor.
class IceAgent final : private resip::DeadlineTimerHandler {
public:
    explicit IceAgent(MediaStreamImpl& stream);

    // ---- What the owner says

    void setRole(bool controlling) { mIsControlling = controlling; }
    void setPriority(unsigned component, std::uint32_t priority);
    /// The peer's fragment, ":" and ours. Other credentials than before begin anew.
    void setCredentials(const resip::Data& user, const resip::Data& password);
    /// The peer's candidates; the checks begin when all flows are ready.
    void setRemoteCandidates(unsigned component, const std::vector<reTurn::IceCandidate>& remote);
    /// Forgets what has been found; media stay on the old paths until there are new ones.
    void restart();
    /// RTCP goes by the flow for RTP from now on.
    void dropRtcp();
    void stop();

    // ---- What the flows hear

    void onFlowReady();
    bool acceptsRoleOf(const reTurn::IncomingCheck& check);
    void onIncomingCheck(unsigned component, const reTurn::IncomingCheck& check);
    void onCheckSuccess(unsigned component, const resip::Data& id, const reTurn::StunTuple& mapped,
                        const reTurn::StunTuple& from, bool viaRelay);
    void onCheckFailure(unsigned component, const resip::Data& id, int error);
    /// The peer has spoken from there. The path follows him when he has left the other end of it.
    void onHeard(unsigned component, const reTurn::StunTuple& source, bool viaRelay);
    /// Media go there, in place of the path that was found, once the peer has answered from there.
    void follow(unsigned component, const reTurn::StunTuple& peer, bool viaRelay);

    /// Whether media may use the paths: all flows have one, be it from before a restart.
    bool hasPaths() const noexcept { return mHasPaths; }
    /// Media go where the peer's description says, until it brings new credentials.
    bool hasFailed() const noexcept { return mStage == Stage::Failed; }
    /// Null: none has been found, or a new one is wanted.
    const IceCandidatePair* nominated(unsigned component) const;
    const std::vector<IceCandidatePair>& pairs(unsigned component) const {
        return at(component).list.pairs();
    }
    /// Whether the address is one that a path may lead to.
    bool knows(unsigned component, const reTurn::StunTuple& remote) const;
    bool isControlling() const noexcept { return mIsControlling.value_or(false); }

private:
    /// For the checks of one list: a description full of other people's addresses is no hammer.
    static constexpr unsigned kMostPackets = 1000;

    enum class Stage { Idle, Looking, Found, Failed };
    enum class State { Idle, Wanted, Checking, Complete, Without /** a path, until a restart */ };
    struct Component {
        IceCheckList list;
        State state = State::Idle;
        std::optional<IceCandidatePair> nominated;
        std::uint32_t priority = 0;
        std::uint64_t chosenMs = 0;     ///< when `nominated` was
        std::uint64_t heardMs = 0;      ///< when the peer last spoke by the nominated pair
        std::uint64_t toldAgainMs = 0;  ///< when he last heard once more which pair that is
        std::uint64_t checkedMs = 0;    ///< when we last sent a check
        unsigned packetsLeft = kMostPackets;
    };

    void onTimer(unsigned short, void*) override { mStage == Stage::Looking ? tick() : watch(); }
    Component& at(unsigned component) { return mComponents[component - 1]; }
    const Component& at(unsigned component) const { return mComponents[component - 1]; }
    FlowImpl* flow(unsigned component) const;
    /// For the log: the flow, and which one of both it is.
    std::string describe(unsigned component) const;
    /// The same: all that is known of its paths, on several lines.
    std::string report(unsigned component) const;
    void start();
    void tick();
    void wait(std::uint32_t ms);
    /// Once the paths are chosen: a peer who falls silent may have lost us.
    void watch();
    void check(unsigned component, IceCandidatePair& pair);
    /// How often the next check of the list may be sent; 0: not at all.
    unsigned takeTransmissions(Component& one) const;
    void send(unsigned component, IceCandidatePair& pair, bool useCandidate,
              unsigned maxTransmissions);
    void nominate(unsigned component);
    /// The peer should have chosen by now.
    bool isLeftToUs() const;
    /// Media go by this pair from now on.
    void take(unsigned component, const IceCandidatePair& pair);
    void nominateAgain(unsigned component, const reTurn::IncomingCheck& incoming);
    /// Whether RTCP has no path yet that it is going to have.
    bool lacksRtcp() const;
    void finishIfComplete();
    /// A relay may have had room for RTP alone. Peers that go on naming their addresses for RTCP do
    /// not begin it anew.
    void doWithoutRtcp();
    bool isHopeless(const Component& one, std::uint64_t passedMs) const;
    /// `component`: for which no path was found.
    void fail(unsigned component);

    MediaStreamImpl& mStream;
    /// Small: whoever is no phone of ours wins. When ICE begins anew, some browsers hold on to
    /// their role whatever we answer, and others change it with each refusal.
    const std::uint64_t mTieBreaker;
    std::array<Component, 2> mComponents;
    std::optional<bool> mIsControlling;
    resip::Data mUser, mPassword;
    Stage mStage = Stage::Idle;
    bool mHasPaths = false;    ///< also while looking for new ones
    bool mPeerChecks = false;  ///< so his media take the way that ICE finds
    std::uint64_t mStartedMs = 0;
    resip::DeadlineTimer mTimer;
};

}  // namespace flowmanager
