#include "SipChatInfo.h"

#include "SipChatManagerImpl.h"
#include "msrp/Stack.h"

namespace Orvane {
namespace SipChat {
namespace {

constexpr std::size_t kLongestMessage = 10'000'000;

/// Grows as bytes come, whatever was announced.
class TextSink final : public Msrp::Sink {
public:
    explicit TextSink(std::string& text) : mText(text) {}
    bool write(std::uint64_t offset, std::span<const char> bytes) override {
        const std::uint64_t end = offset + bytes.size();
        if (end > kLongestMessage) return false;
        if (mText.size() < end) mText.resize(end);
        std::copy(bytes.begin(), bytes.end(), mText.begin() + static_cast<std::ptrdiff_t>(offset));
        return true;
    }

private:
    std::string& mText;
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

}  // namespace

SipChatInfo::SipChatInfo(SipChatManagerImpl& engine, resip::DialogUsageManager& dum,
                         SipChatHandle handle)
    : ZMInviteHandlerSelectorDialogSet(dum, &engine.invitations()),
      handle(handle),
      mEngine(engine) {
    mEngine.add(*this);
}

SipChatInfo::~SipChatInfo() {
    mEngine.remove(*this);
}

void SipChatInfo::open(Msrp::Stack& stack, const std::string& localAddress) {
    if (!session) session = stack.createSession(localAddress, *this);
}

bool SipChatInfo::send(Sent sent, std::string text) {
    if (!session || (state != State::Accepted && state != State::Connected)) return false;
    const std::string id = Msrp::makeMessageId();
    mSent.emplace(id, std::move(sent));
    session->send(id, "message/cpim", std::make_unique<TextSource>(std::move(text)));
    return true;
}

void SipChatInfo::fail() {
    session.reset();
    mArriving.clear();
    for (const auto& [id, sent] : std::exchange(mSent, {})) mEngine.onSent(*this, sent, false);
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
    return std::make_unique<TextSink>(mArriving[id]);
}

void SipChatInfo::onReceived(const std::string& id, Msrp::Outcome outcome) {
    const auto message = mArriving.extract(id);
    if (outcome == Msrp::Outcome::Delivered && !message.empty()) {
        mEngine.onReceived(*this, message.mapped());
    }
}

void SipChatInfo::onSent(const std::string& id, Msrp::Outcome outcome) {
    if (const auto sent = mSent.extract(id); !sent.empty()) {
        mEngine.onSent(*this, sent.mapped(), outcome == Msrp::Outcome::Delivered);
    }
}

void SipChatInfo::onLost() {
    mEngine.onLost(*this);
}

}  // namespace SipChat
}  // namespace Orvane
