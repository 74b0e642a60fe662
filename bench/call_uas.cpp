// A phone that answers every call, with silent media. Beside sip_uas, which is the dialog layer
// alone, it shows what the conversation manager costs. Runs until SIGTERM, then says what is left.

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <iostream>

#include "conversation/ConversationManager.h"
#include "conversation/SilentMedia.h"
#include "conversation/UserAgent.h"
#include "sip/dialog/DialogUsageManager.h"
#include "sip/transaction/SipStack.h"

using namespace recon;

namespace {

// The type that a signal handler may write while the loop in serve reads it.
volatile std::sig_atomic_t stopped = 0;

// Gives each call a conversation of its own, in which the one local participant takes part as
// well. The map leads from the call to its conversation, so that the conversation can go when the
// call does.
class Answerer final : public ConversationManager {
public:
    // The base is complete before members are initialised, so createLocalParticipant can already
    // be called here.
    Answerer(UserAgent& agent, std::unique_ptr<CallMediaFactory> media)
        : ConversationManager(agent, std::move(media)), mDevice(createLocalParticipant()) {}

    void onIncomingParticipant(ParticipantHandle call, const SipMessage&,
                               const IncomingCall&) override {
        const ConversationHandle conversation = createConversation();
        // Noted before the call is answered, so that onParticipantDestroyed finds the conversation
        // however early the call ends.
        mConversations[call] = conversation;
        addParticipant(conversation, mDevice);
        addParticipant(conversation, call);
        alertParticipant(call);
        answerParticipant(call, {});
    }
    void onParticipantDestroyed(ParticipantHandle participant) override {
        const auto entry = mConversations.find(participant);
        // Participants that came in by no call, such as mDevice, have no entry and need no
        // cleaning up.
        if (entry == mConversations.end()) return;
        destroyConversation(entry->second);
        mConversations.erase(entry);
    }

    // Transfers, joins, redirections and changes of media ask nothing of a phone that just
    // answers, so the overrides from here on are empty.
    void onIncomingTransferRequest(ParticipantHandle, ParticipantHandle, const SipMessage&,
                                   const IncomingCall&) override {}
    void onIncomingJoinRequest(ParticipantHandle, ParticipantHandle, const SipMessage&,
                               const IncomingCall&) override {}
    void onRelatedConversation(ConversationHandle, ParticipantHandle, ConversationHandle,
                               ParticipantHandle) override {}
    void onParticipantRedirected(ParticipantHandle, const SipMessage&) override {}
    void onNewRedirectedSession(ParticipantHandle, ParticipantHandle, const SipMessage&) override {}
    void onParticipantAlerting(ParticipantHandle, const SipMessage&) override {}
    void onParticipantEarlyMedia(ParticipantHandle, const SipMessage&) override {}
    void onParticipantConnected(ParticipantHandle, const SipMessage&) override {}
    void onParticipantTerminated(ParticipantHandle, unsigned, TerminatedReason,
                                 const SipMessage*) override {}
    void onParticipantRedirectSuccess(ParticipantHandle, const SipMessage*) override {}
    void onParticipantRedirectFailure(ParticipantHandle, unsigned, const resip::Data&,
                                      const SipMessage*) override {}
    void onRequestOutgoingParticipant(ParticipantHandle, ParticipantHandle,
                                      const SipMessage&) override {}
    void onParticipantMediaStreamCreated(ParticipantHandle, std::shared_ptr<RtpStream>) override {}
    void onParticipantMediaChangeRequested(ParticipantHandle, const CallMediaSettings&, bool,
                                           const SipMessage&) override {}
    void onParticipantMediaChanged(ParticipantHandle, const NegotiatedMedium&,
                                   const NegotiatedMedium&, const SipMessage*) override {}

private:
    const ParticipantHandle mDevice;
    std::map<ParticipantHandle, ConversationHandle> mConversations;
};

class Phone final : public UserAgent {
public:
    explicit Phone(resip::DialogUsageManager& dum) : mDum(dum) {
        // Made in the body, when network and media already exist: the media factory is given
        // network, and the manager is given this phone.
        mManager =
            std::make_unique<Answerer>(*this, std::make_unique<SilentMediaFactory>(dum, network));
        const auto profile = std::make_shared<ConversationProfile>(dum.getMasterProfile());
        profile->setDefaultFrom(dum.getMasterProfile()->getDefaultFrom());
        mManager->addConversationProfile(profile);
        // From here on the dialog layer asks the manager for the dialog set of a new request. The
        // factory holds just a reference, so the manager has to stay while requests can still come
        // in.
        dum.setAppDialogSetFactory(std::make_unique<Factory>(*mManager));
    }
    ~Phone() override {
        // The dialog layer outlives the phone and works with objects that the manager made, so it
        // is shut down before the manager goes.
        mDum.forceShutdown(nullptr);
        mManager.reset();
    }
    resip::DialogUsageManager* getDialogUsageManager() override { return &mDum; }
    PortRange getPortRange(MediaType) const override { return {}; }
    std::shared_ptr<MediaStack> getMediaStack() override { return media; }
    std::shared_ptr<CodecFactory> getCodecFactory() override { return media->getCodecFactory(); }
    bool isServersOwn(const resip::SipMessage&) const override { return false; }

    // Public, as is media, because serve reads their counters at the end.
    SilentNetwork network;
    const std::shared_ptr<SilentStack> media = std::make_shared<SilentStack>();

private:
    struct Factory final : resip::AppDialogSetFactory {
        explicit Factory(ConversationManager& manager) : manager(manager) {}
        std::unique_ptr<resip::AppDialogSet> createAppDialogSet(
            resip::DialogUsageManager&, const resip::SipMessage& request) override {
            return manager.createAppDialogSet(request);
        }
        ConversationManager& manager;
    };

    resip::DialogUsageManager& mDum;
    std::unique_ptr<Answerer> mManager;
};

// Stack, dialog layer and phone are built in the order in which they depend on one another, and
// leave in reverse. One thread does everything: it waits for the sockets, lets the stack work,
// then the dialog layer until that has nothing more to do.
int serve(int port, resip::TransportType type) {
    resip::SipStack stack{resip::SipStackOptions()};
    resip::TransportOptions options;
    options.interfaceText = "127.0.0.1";
    stack.addTransport(type, port, resip::IpVersion::V4, options);
    resip::DialogUsageManager dum(stack);
    dum.getMasterProfile()->setDefaultFrom(resip::NameAddr("<sip:uas@127.0.0.1>"));
    Phone phone(dum);
    resip::FdSet fds;
    while (!stopped) {
        fds.clear();
        stack.buildFdSet(fds);
        // Waits no longer than until the next timer of the stack is due, so that retransmissions
        // and timeouts happen without traffic too.
        fds.wait(static_cast<int>(stack.getTimeTillNextProcessMS()));
        stack.process(fds);
        while (dum.process()) {
        }
    }
    // Printed before the destructor of the phone runs, so its shutdown does not change the
    // numbers.
    std::cout << phone.network.openPorts << " ports and " << phone.media->mixer->devices
              << " references to the sound device are left\n";
    return EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
    int port = 0;
    auto type = resip::TransportType::UDP;
    // Options come in pairs: of "--port 5070 --transport tcp" the loop sees 1 and 3 as names. A
    // last name without a value is passed over, and a transport other than tcp leaves UDP.
    for (int i = 1; i + 1 < argc; i += 2) {
        if (std::strcmp(argv[i], "--port") == 0) port = std::atoi(argv[i + 1]);
        if (std::strcmp(argv[i], "--transport") == 0 && std::strcmp(argv[i + 1], "tcp") == 0) {
            type = resip::TransportType::TCP;
        }
    }
    // Also reached when the value is no number, since atoi then gives 0.
    if (port == 0) {
        std::cerr << "usage: call_uas --port N [--transport udp|tcp]\n";
        return EXIT_FAILURE;
    }
    // The handlers do no more than set the flag; the loop in serve looks at it once a round and
    // then leaves in the ordinary way.
    std::signal(SIGTERM, [](int) { stopped = 1; });
    std::signal(SIGINT, [](int) { stopped = 1; });
    return serve(port, type);
}
