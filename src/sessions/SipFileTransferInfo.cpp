#include "SipFileTransferInfo.h"

#include <algorithm>

#include "FileSelector.h"
#include "HostLookup.h"
#include "MsrpMedium.h"
#include "SipFileTransferManagerImpl.h"
#include "base/LocalFile.h"
#include "base/Random.h"

namespace Orvane {
namespace SipFileTransfer {
namespace {

using Sessions::FileSelector;
using Sessions::MsrpMedium;

constexpr const char* kCreator = "VelkFileTransfer";

std::filesystem::path pathOf(const SipFileTransferItemInfo& file) {
    return localPath(file.detail.localFilePath.view(), file.detail.localFileName.view());
}

resip::SdpMedium lineOf(const SipFileTransferItemInfo& file, std::string_view direction) {
    resip::SdpMedium line =
        Sessions::makeMsrpLine(file.localUri, direction, "message/cpim application/octet-stream");
    line.addAttribute("file-selector", file.selector);
    line.addAttribute("file-transfer-id", file.transferId);
    Sessions::addSetup(line, file.isActive);
    return line;
}

/// Offers a whole file: neither a part of one, nor the wish for one of ours.
bool offersFile(const resip::SdpMedium& line) {
    return line.name == "message" && line.exists("file-selector") && !line.exists("file-range") &&
           !line.exists("recvonly") && !line.exists("inactive");
}

}  // namespace

bool SipFileTransferInfo::isOffered(const resip::SipMessage& invite) {
    const resip::SdpContents* const offer = resip::SdpContents::find(invite.getContents());
    if (!offer) return false;
    const auto media = offer->session().media();
    return std::any_of(media.begin(), media.end(),
                       [](const resip::SdpMedium& line) { return line.exists("file-selector"); });
}

SipFileTransferInfo::SipFileTransferInfo(SipFileTransferManagerImpl& engine,
                                         resip::DialogUsageManager& dum,
                                         SipFileTransferHandle handle)
    : Invitation(engine.account(), dum, handle), mEngine(engine) {
    mEngine.add(*this);
}

SipFileTransferInfo::~SipFileTransferInfo() {
    finish(EndReason::Error);
    mEngine.remove(*this);
}

// ---- Descriptions

void SipFileTransferInfo::open(SipFileTransferItemInfo& file) {
    file.localUri = mEngine.module()->mover().open(file.detail.handle, localAddress());
    mOpen.push_back(file.detail.handle);
}

void SipFileTransferInfo::start() {
    mIsIncoming = false;
    resip::SdpContents offer = Sessions::makeDescription(kCreator, localAddress());
    for (auto& [item, file] : files) {
        open(file);
        file.isActive = true;
        file.line = offer.session().media().size();
        file.selector =
            FileSelector{std::string(file.detail.remoteFileName), file.detail.fileSizeBytes}.text();
        file.transferId = resip::Random::cryptoHex(16).toString();
        offer.session().addMedium(lineOf(file, "sendonly"));
    }
    invite(offer);
}

bool SipFileTransferInfo::follow(const resip::SdpContents& description) {
    if (isUnderway()) {
        readChange(description);
    } else if (mIsIncoming) {
        readOffer(description);
        return !files.empty();
    } else {
        readAnswer(description);
    }
    return true;
}

void SipFileTransferInfo::readOffer(const resip::SdpContents& offer) {
    files.clear();
    const auto media = offer.session().media();
    for (std::size_t i = 0; i < media.size(); ++i) {
        const resip::SdpMedium& line = media[i];
        const auto medium = MsrpMedium::read(line);
        if (!medium || !offersFile(line)) continue;
        SipFileTransferItemInfo file;
        file.selector = line.getFirstValue("file-selector").toString();
        const auto selector = FileSelector::parse(file.selector);
        if (!selector) continue;
        file.detail.handle = SipFileTransferManagerInterface::nextItemHandle();
        file.detail.localFilePath = ".";
        file.detail.localFileName = safeFileName(selector->name);
        file.detail.remoteFileName = selector->name;
        file.detail.fileSizeBytes = selector->size.value_or(0);
        file.detail.isIncoming = true;
        file.size = selector->size;
        file.transferId = line.getFirstValue("file-transfer-id").toString();
        file.line = i;
        file.remotePath = medium->path;
        file.neighbour = medium->path.front();
        file.isActive = line.exists("setup") && !medium->isPeerActive;
        files.emplace(file.detail.handle, std::move(file));
    }
}

void SipFileTransferInfo::readAnswer(const resip::SdpContents& answer) {
    const auto media = answer.session().media();
    for (auto& [item, file] : files) {
        if (file.line >= media.size()) continue;
        const auto medium = MsrpMedium::read(media[file.line]);
        if (!medium || !isRegularFile(pathOf(file))) continue;
        file.remotePath = medium->path;
        file.neighbour = Sessions::neighbourOf(medium->path, media[file.line]);
        if (media[file.line].exists("setup")) file.isActive = !medium->isPeerActive;
        if (file.detail.acceptedState == FileTransferItemState_Pending) {
            file.detail.acceptedState = FileTransferItemState_Accepted;
        }
    }
}

/// A transfer that goes on takes no new files; the peer may end one.
void SipFileTransferInfo::readChange(const resip::SdpContents& offer) {
    const auto media = offer.session().media();
    for (auto& [item, file] : files) {
        const auto goesOn = [&file = file](const resip::SdpMedium& line) {
            return line.port != 0 && line.exists("file-selector") &&
                   line.getFirstValue("file-transfer-id") == file.transferId;
        };
        // Without an id its place alone tells which file is meant: lines never move.
        const bool isThere = file.line < media.size() && goesOn(media[file.line]);
        const auto line = isThere ? media.begin() + static_cast<std::ptrdiff_t>(file.line)
                          : file.transferId.empty()
                              ? media.end()
                              : std::find_if(media.begin(), media.end(), goesOn);
        file.line = static_cast<std::size_t>(line - media.begin());
        if (line == media.end()) cancel(file);
    }
}

resip::SdpContents SipFileTransferInfo::answerTo(const resip::SdpContents& offer) {
    resip::SdpContents answer = Sessions::makeDescription(kCreator, localAddress());
    for (const resip::SdpMedium& line : offer.session().media()) {
        answer.session().addMedium(Sessions::refusedLine(line));
    }
    for (auto& [item, file] : files) {
        const bool isTaken = file.detail.acceptedState == FileTransferItemState_Accepted;
        if (!isTaken || file.line >= answer.session().media().size()) continue;
        if (!file.localUri.isValid()) {
            open(file);
            mEngine.module()->mover().receive(item, pathOf(file), file.size);
        }
        const resip::SdpMedium& offered = offer.session().media()[file.line];
        const char* const direction = !mIsIncoming                 ? "sendonly"
                                      : offered.exists("sendonly") ? "recvonly"
                                                                   : "sendrecv";
        answer.session().media()[file.line] = lineOf(file, direction);
    }
    return answer;
}

// ---- The files

void SipFileTransferInfo::connect(bool isActive) {
    for (const auto& [item, file] : files) {
        if (file.remotePath.empty() || !file.localUri.isValid() || file.isActive != isActive) {
            continue;
        }
        Msrp::FileMover& mover = mEngine.module()->mover();
        if (!isActive) {
            mover.connect(item, file.remotePath, std::nullopt);
            continue;
        }
        Sessions::lookUpHost(
            *account().phone(), file.neighbour.host, file.neighbour.port,
            [=, item = item, path = file.remotePath,
             self = resip::Handle<SipFileTransferInfo>(*this)](const auto& address) {
                if (!self.isValid() || !self->mEngine.module()) return;
                self->mEngine.module()->mover().connect(item, path, address);
            });
    }
}

void SipFileTransferInfo::take() {
    if (state() != State::Offered) return;
    accept();
    endDeclined();
}

void SipFileTransferInfo::cancel(SipFileTransferItemInfo& file) {
    file.detail.acceptedState = FileTransferItemState_Rejected;
    if (isUnderway()) mEngine.module()->mover().cancel(file.detail.handle);
}

void SipFileTransferInfo::endDeclined() {
    for (const auto& [item, file] : std::map(files)) {
        const bool isOpen = file.localUri.isValid() && !file.remotePath.empty();
        if (!isOpen) endItem(item, Msrp::Outcome::Refused);
    }
}

void SipFileTransferInfo::endItem(SipFileTransferItemHandle item, Msrp::Outcome outcome) {
    if (files.erase(item) == 0) return;
    const bool isComplete = outcome == Msrp::Outcome::Delivered;
    mEngine.tell(
        *this, "SipFileTransferHandler::onFileTransferItemEnded",
        &SipFileTransferHandler::onFileTransferItemEnded,
        FileTransferItemEndedEvent{item, isComplete ? FileTransferItemEndReason_Complete
                                                    : FileTransferItemEndReason_Interrupted});
    if (!files.empty() || !isUnderway()) return;
    if (!mIsIncoming) {
        end();
    } else if (outcome == Msrp::Outcome::Lost) {
        lose();
    }
}

// ---- What the application hears

void SipFileTransferInfo::tellNew(FileTransferState state, FileTransferType type) {
    mEngine.tell(
        *this, "SipFileTransferHandler::onNewFileTransfer",
        &SipFileTransferHandler::onNewFileTransfer,
        NewFileTransferEvent{
            state, type, "sip:" + peer.uri().getAorLower().toString(), {}, account().handle()});
}

void SipFileTransferInfo::tellConfigured(FileTransferType type) {
    FileTransferConfiguredEvent event;
    event.fileTransferType = type;
    for (const auto& [item, file] : files) {
        if (!file.remotePath.empty()) event.fileItems.push_back(file.detail);
    }
    mEngine.tell(*this, "SipFileTransferHandler::onFileTransferConfigured",
                 &SipFileTransferHandler::onFileTransferConfigured, event);
}

void SipFileTransferInfo::onReached() {
    tellNew(FileTransferState_LocalOriginated, FileTransferType_Outgoing);
}

void SipFileTransferInfo::onOffered() {
    if (isUnderway()) return;
    tellNew(FileTransferState_RemoteOriginated, FileTransferType_Incoming);
    tellConfigured(FileTransferType_Incoming);
}

void SipFileTransferInfo::onAnswered(bool isFirst) {
    if (!isFirst) return;
    tellConfigured(FileTransferType_Outgoing);
    for (const auto& [item, file] : files) {
        if (file.remotePath.empty()) continue;
        Msrp::FileMover& mover = mEngine.module()->mover();
        mover.send(item, pathOf(file), file.detail.fileSizeBytes);
        if (file.detail.acceptedState == FileTransferItemState_Rejected) mover.cancel(item);
    }
    endDeclined();
}

void SipFileTransferInfo::onEnded(EndReason reason, bool isLost, const resip::SipMessage* message) {
    for (const auto& [item, file] : std::map(files)) {
        // The peer may have hung up faster than the last file's thread could tell us.
        const bool isComplete = mEngine.module() && mEngine.module()->mover().isComplete(item);
        endItem(item, isComplete ? Msrp::Outcome::Delivered : Msrp::Outcome::Cancelled);
    }
    if (mEngine.module()) {
        for (const auto item : mOpen) mEngine.module()->mover().close(item);
    }
    FileTransferEndedEvent event;
    if (message) event.signallingEndReason = message->getReason();
    if (message && message->isResponse())
        event.sipResponseCode = message->header(resip::h_StatusLine).statusCode();
    switch (reason) {
        case resip::InviteSessionHandler::Error:
            event.endReason = FileTransferEndReason_ServerError;
            break;
        case resip::InviteSessionHandler::LocalBye:
        case resip::InviteSessionHandler::LocalCancel:
            event.endReason = isLost ? FileTransferEndReason_ServerError
                                     : FileTransferEndReason_UserTerminatedLocally;
            break;
        case resip::InviteSessionHandler::RemoteBye:
        case resip::InviteSessionHandler::RemoteCancel:
            event.endReason = FileTransferEndReason_UserTerminatedRemotely;
            break;
        case resip::InviteSessionHandler::Rejected:
            event.endReason = FileTransferEndReason_ServerRejected;
            break;
        default:
            break;
    }
    mEngine.tell(*this, "SipFileTransferHandler::onFileTransferEnded",
                 &SipFileTransferHandler::onFileTransferEnded, event);
}

}  // namespace SipFileTransfer
}  // namespace Orvane
