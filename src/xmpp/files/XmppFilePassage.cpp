#include "XmppFilePassage.h"

#include <openssl/sha.h>

#include "XmppFileTransferManagerImpl.h"

namespace Orvane::XmppFileTransfer {
namespace {

/// Each takes a minute or more. A line may come back; a program that hangs does not.
constexpr int kMostSilences = 5;

unsigned int nextId() {  // of the worker
    static std::atomic<unsigned int> next{1};
    return next++;
}

}  // namespace

XmppFilePassage::XmppFilePassage(XmppFileTransferManagerImpl& engine, Place place, const char* side,
                                 std::string sid, Xmpp::Jid peer, const std::string& fileName)
    : mEngine(engine),
      mSide("XMPP FT (" + std::string(side) + "): "),
      mName(" [" + sid + ", " + fileName + "]"),
      mId(nextId()),
      mPlace(place),
      mSid(std::move(sid)),
      mPeer(std::move(peer)) {}

void XmppFilePassage::takeSign(const Xmpp::Element& answer) {
    const std::string condition = errorCondition(answer);
    const bool isSilent = condition == "remote-server-timeout";
    mSilences = isSilent && isUpToPeer() ? mSilences + 1 : 0;
    const bool isThere = condition.empty() || (isSilent && mSilences < kMostSilences);
    if (!isThere) end(FileTransferItemEndReason_BadConnection);
}

void XmppFilePassage::attempt(int type) {
    LOG_AT(Debug, LogSubsystem::XMPP_FILETRANSFER,
           mSide << "handleStreamTypeAttempted() " << type << mName);
    mTriedTypes |= type;
}

void XmppFilePassage::end(FileTransferItemEndReason reason) {
    if (isOver()) return;
    mLife.reset();
    if (mEngine.stream()) takeLeave(reason);
    const bool isFailure = reason == FileTransferItemEndReason_BadFile ||
                           reason == FileTransferItemEndReason_BadConnection;
    if (mFile && isFailure) mFile->keep();
    mFile.reset();
    logEnd(reason);
    mEngine.onPassageEnded(*this, reason);
}

void XmppFilePassage::logEnd(FileTransferItemEndReason reason) const {
    switch (reason) {
        case FileTransferItemEndReason_Complete:
            LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER, mSide << "finished COMPLETE" << mName);
            break;
        case FileTransferItemEndReason_BadFile:
        case FileTransferItemEndReason_BadConnection:
            LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
                   mSide << "finished FAILED with attempted stream type=" << mTriedTypes
                         << " reason=" << reason << mName);
            break;
        default:
            LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
                   mSide << "finished NOT complete reason=" << reason << mName);
    }
}

void XmppFilePassage::ask(Xmpp::Element iq, std::function<void(const Xmpp::Element&)> onAnswer,
                          std::chrono::minutes patience) {
    stream().ask(
        std::move(iq),
        [life = std::weak_ptr(mLife), onAnswer = std::move(onAnswer)](const Xmpp::Element& answer) {
            if (!life.expired()) onAnswer(answer);
        },
        patience);
}

Xmpp::Stream& XmppFilePassage::stream() const {
    return *mEngine.stream();
}

Xmpp::Element XmppFilePassage::request(Xmpp::Element payload) const {
    Xmpp::Element iq("iq");
    iq.set("type", "set").set("to", mPeer.text()).add(std::move(payload));
    return iq;
}

std::string XmppFilePassage::destination(const Xmpp::Jid& sender, const Xmpp::Jid& receiver) const {
    const std::string text = mSid + sender.text() + receiver.text();
    unsigned char digest[SHA_DIGEST_LENGTH];
    SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest);
    return resip::Data(reinterpret_cast<const char*>(digest), sizeof digest).hex().toString();
}

void XmppFilePassage::openFile(FileStream::Direction direction, const std::filesystem::path& path,
                               std::uint64_t size) {
    FileStream::Handler& self = *this;
    mFile.emplace(mEngine.filesThread(), mEngine.worker(), self, direction, path, size);
}

void XmppFilePassage::onFileError(const std::string& text) {
    LOG_AT(Err, LogSubsystem::XMPP_FILETRANSFER, mSide << text << mName);
    mEngine.fireError(mPlace.transfer, text);
}

void XmppFilePassage::onProgress(int percent) {
    if (percent > 0) mEngine.onProgress(mPlace, percent);
}

}  // namespace Orvane::XmppFileTransfer
