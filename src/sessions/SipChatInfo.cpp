#include "SipChatInfo.h"

#include <algorithm>

#include "HostLookup.h"
#include "MsrpMedium.h"
#include "SipChatManagerImpl.h"
#include "chat/CpimMessage.h"
#include "msrp/Stack.h"

namespace Orvane {
namespace SipChat {
namespace {

constexpr std::size_t kLongestMessage = 10'000'000;
constexpr std::size_t kMostArriving = 10 * kLongestMessage;  ///< in all messages that are not whole

constexpr std::size_t kMostUntold = 10 * kLongestMessage;  ///< to an application that is busy
constexpr std::size_t kCostOfEvent = 10'000;               ///< besides its text

constexpr int kLastWordsMs = 5000;  ///< for what is still to arrive when the user ends a chat

constexpr const char* kServiceTag = "+g.3gpp.icsi-ref";
constexpr const char* kChatService = "urn%3Aurn-7%3A3gpp-service.ims.icsi.oma.cpm.session";
constexpr const char* kWrappedTypes =
    "text/plain text/html text/xml image/jpeg image/png message/imdn+xml "
    "application/im-iscomposing+xml ";

/// Grows as bytes come, whatever was announced. `all` counts the bytes of all that are arriving.
class TextSink final : public Msrp::Sink {
public:
    TextSink(std::string& text, std::size_t& all) : mText(text), mAll(all) {}
    ~TextSink() override { mAll -= mHeld; }
    bool write(std::uint64_t offset, std::span<const char> bytes) override {
        const std::uint64_t end = offset + bytes.size();
        if (end > kLongestMessage) return false;
        if (end > mHeld) {
            // A single byte far behind the others takes as much room as a whole message.
            if (mAll + (end - mHeld) > kMostArriving) return false;
            mAll += end - std::exchange(mHeld, end);
            mText.resize(end);
        }
        std::copy(bytes.begin(), bytes.end(), mText.begin() + static_cast<std::ptrdiff_t>(offset));
        return true;
    }
    /// What we could not show is refused, so that its sender hears of it.
    bool finish() override { return mText.empty() || CPM::CpimMessage::isWrapped(mText); }

private:
    std::string& mText;
    std::size_t& mAll;
    std::size_t mHeld = 0;
};

class TextSource final : public Msrp::Source {
public:
    explicit TextSource(std::string text) : mText(std::move(text)) {}
    std::uint64_t size() const override { return mText.size(); }
    std::size_t read(std::uint64_t offset, std::span<char> room) override {
        return mText.copy(room.data(), room.size(), offset);
    }

private:
    const std::string mText;
};

bool acceptsCpim(const resip::SdpMedium& line) {
    const std::string types =
        " " + resip::Data(line.getFirstValue("accept-types")).toLower().toString() + " ";
    return types.find(" message/cpim ") != types.npos || types.find(" * ") != types.npos;
}

/// The line of a description that is a chat; a file is none.
std::size_t chatLine(const resip::SdpContents& description) {
    const auto media = description.session().media();
    const auto line = std::find_if(media.begin(), media.end(), [](const resip::SdpMedium& one) {
        return one.name == "message" && !one.exists("file-selector") &&
               !one.exists("file-transfer-id") && acceptsCpim(one);
    });
    return static_cast<std::size_t>(line - media.begin());
}

}  // namespace

bool SipChatInfo::isOffered(const resip::SipMessage& invite) {
    const resip::SdpContents* const offer = resip::SdpContents::find(invite.getContents());
    if (offer) {
        for (const resip::SdpMedium& line : offer->session().media()) {
            if (line.exists("file-selector")) return false;
        }
    }
    if (invite.isWellFormed(resip::h_AcceptContacts) &&
        !invite.header(resip::h_AcceptContacts).empty()) {
        const resip::NameAddr& wanted = invite.header(resip::h_AcceptContacts).front();
        if (wanted.param(kServiceTag) == kChatService) return true;
        if (!wanted.unknownParams().empty()) return false;
    }
    return offer && chatLine(*offer) < offer->session().media().size();
}

SipChatInfo::SipChatInfo(SipChatManagerImpl& engine, resip::DialogUsageManager& dum,
                         SipChatHandle handle)
    : Invitation(engine.account(), dum, handle), mEngine(engine) {
    mEngine.add(*this);
}

SipChatInfo::~SipChatInfo() {
    finish(EndReason::Error);
    mEngine.remove(*this);
}

// ---- The invitation

void SipChatInfo::open() {
    if (!mSession) mSession = mEngine.module()->msrp().createSession(localAddress(), *this);
}

void SipChatInfo::close() {
    mSession.reset();
    mArriving.clear();
    for (const auto& [id, sent] : std::exchange(mSent, {})) mEngine.onSent(*this, sent, false);
}

resip::SdpMedium SipChatInfo::line() const {
    resip::SdpMedium line =
        Sessions::makeMsrpLine(mSession->localUri(), "sendrecv", "message/cpim", kWrappedTypes);
    Sessions::addSetup(line, mIsActive);
    return line;
}

void SipChatInfo::start() {
    mIsActive = true;
    open();
    resip::SdpContents offer = Sessions::makeDescription("VelkChat", mSession->localUri().host);
    offer.session().addMedium(line());
    resip::NameAddr service("*");
    service.setParam(kServiceTag, kChatService);
    invite(offer, &service);
}

bool SipChatInfo::follow(const resip::SdpContents& description) {
    const auto media = description.session().media();
    const std::size_t chosen = chatLine(description);
    const auto medium =
        chosen < media.size() ? Sessions::MsrpMedium::read(media[chosen]) : std::nullopt;
    if (!medium) return false;
    mHasMoved = isUnderway() && medium->path != mRemotePath;
    mRemotePath = medium->path;
    if (media[chosen].exists("setup")) mIsActive = !medium->isPeerActive;
    return true;
}

resip::SdpContents SipChatInfo::answerTo(const resip::SdpContents& offer) {
    if (mHasMoved) {
        close();
        recover();
    }
    open();
    resip::SdpContents answer = Sessions::makeDescription("VelkChat", mSession->localUri().host);
    const auto media = offer.session().media();
    const std::size_t chosen = chatLine(offer);
    for (std::size_t i = 0; i < media.size(); ++i) {
        answer.session().addMedium(i == chosen ? line() : Sessions::refusedLine(media[i]));
    }
    return answer;
}

void SipChatInfo::connect(bool isActive) {
    if (isActive != mIsActive || !mSession) return;
    Msrp::Stack& stack = mEngine.module()->msrp();
    if (!isActive) return stack.start(*mSession, mRemotePath, std::nullopt);
    const Msrp::Uri& next = mRemotePath.front();
    Sessions::lookUpHost(*account().phone(), next.host, next.port,
                         [self = resip::Handle<SipChatInfo>(*this), path = mRemotePath,
                          &stack](const auto& address) {
                             // Without session the stack may have gone as well.
                             if (!self.isValid() || !self->mSession || self->mRemotePath != path)
                                 return;
                             stack.start(*self->mSession, path, address);
                         });
}

void SipChatInfo::onOffered() {
    if (std::exchange(mHasMoved, false)) connect(mIsActive);
    mEngine.onNewChat(*this, ChatType_Incoming);
}

void SipChatInfo::onAnswered(bool) {
    mEngine.onNewChat(*this, ChatType_Outgoing);
}

void SipChatInfo::onEnded(EndReason reason, bool isLost, const resip::SipMessage*) {
    using Handler = resip::InviteSessionHandler;
    close();
    const bool isOurs = reason == Handler::LocalBye || reason == Handler::LocalCancel;
    ChatEndReason told = ChatEndReason_Other;
    if ((isLost && isOurs) || reason == Handler::Error || reason == Handler::Rejected)
        told = ChatEndReason_Failed;
    else if (isOurs)
        told = ChatEndReason_EndedLocally;
    else if (reason == Handler::RemoteBye || reason == Handler::RemoteCancel)
        told = ChatEndReason_EndedRemotely;
    mEngine.onEnded(*this, told);
}

// ---- Messages

bool SipChatInfo::send(Sent sent, std::string text) {
    if (!mSession || !isUnderway()) return false;
    const std::string id = Msrp::makeMessageId();
    mSent.emplace(id, std::move(sent));
    mSession->send(id, "message/cpim", std::make_unique<TextSource>(std::move(text)));
    return true;
}

bool SipChatInfo::endOnceSent() {
    if (mSent.empty()) return false;
    if (std::exchange(mEndsOnceSent, true)) return true;
    account().phone()->getSdkReactor()->postMS(
        resip::makeStaticReadCallback([self = resip::Handle<SipChatInfo>(*this)] {
            if (self.isValid() && self->state() != State::Ended) self->end();
        }),
        kLastWordsMs);
    return true;
}

std::string SipChatInfo::senderOf(const std::string& from) const {
    try {
        const resip::NameAddr sender(from);
        if (sender.uri().getAorNoPort() == peer.uri().getAorNoPort()) return from;
    } catch (const resip::ParseException&) {
    }
    return "<" + std::string(peer.uri().text()) + ">";
}

std::unique_ptr<Msrp::Sink> SipChatInfo::onMessage(const std::string& id, const std::string&,
                                                   std::optional<std::uint64_t> total) {
    if (total && *total > kLongestMessage) return nullptr;
    if (*mUntoldBytes > kMostUntold) return nullptr;
    return std::make_unique<TextSink>(mArriving[id], mArrivingBytes);
}

void SipChatInfo::onReceived(const std::string& id, Msrp::Outcome outcome) {
    const auto message = mArriving.extract(id);
    SipChatManagerInterface* const module = mEngine.module();
    if (outcome != Msrp::Outcome::Delivered || message.empty() || !module) return;
    const std::size_t size = message.mapped().size() + kCostOfEvent;
    const auto untold = mUntoldBytes;
    *untold += size;
    mEngine.onReceived(*this, message.mapped());
    module->callbackFifo()->post(resip::makeStaticReadCallback([=] { *untold -= size; }));
}

void SipChatInfo::onSent(const std::string& id, Msrp::Outcome outcome) {
    if (const auto sent = mSent.extract(id); !sent.empty()) {
        mEngine.onSent(*this, sent.mapped(), outcome == Msrp::Outcome::Delivered);
    }
    if (mEndsOnceSent && mSent.empty()) end();
}

void SipChatInfo::onLost() {
    lose();
}

}  // namespace SipChat
}  // namespace Orvane
