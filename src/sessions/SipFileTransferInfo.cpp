#include "SipFileTransferInfo.h"

#include <algorithm>
#include <set>

#include "FileSelector.h"
#include "HostLookup.h"
#include "MsrpMedium.h"
#include "SipFileTransferManagerImpl.h"
#include "base/LocalFile.h"
#include "base/Random.h"

namespace Orvane {
namespace SipFileTransfer {
namespace {

using Msrp::FileMover;
using Sessions::FileSelector;
using Sessions::MsrpMedium;

constexpr const char* kCreator = "VelkFileTransfer";
constexpr int kMostMoving = 16;  ///< files at a time: each needs descriptors, here and there
constexpr int kSenderPatienceMs = 60'000;  ///< with one who has sent everything and hangs up late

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
    const std::string sender = peer.uri().getAorLower().toString();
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
        file.detail.localFileName = mEngine.names().take(sender, safeFileName(selector->name));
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
        file.state = FileState::Declined;
        const auto medium =
            file.line < media.size() ? MsrpMedium::read(media[file.line]) : std::nullopt;
        if (!medium) continue;
        file.state = FileState::Open;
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
    std::set<std::pair<std::string, std::size_t>> lines;  // that go on: their ids and places
    for (std::size_t i = 0; i < media.size(); ++i) {
        if (media[i].port == 0 || !media[i].exists("file-selector")) continue;
        lines.emplace(media[i].getFirstValue("file-transfer-id").toString(), i);
    }
    for (auto& [item, file] : files) {
        if (!file.isOpen()) continue;
        if (lines.contains({file.transferId, file.line})) continue;
        // Without an id the place alone tells which file is meant: lines never move.
        const auto moved = lines.lower_bound({file.transferId, 0});
        const bool hasMoved =
            !file.transferId.empty() && moved != lines.end() && moved->first == file.transferId;
        file.line = hasMoved ? moved->second : media.size();
        if (!hasMoved) cancel(file);
    }
}

resip::SdpContents SipFileTransferInfo::answerTo(const resip::SdpContents& offer) {
    resip::SdpContents answer = Sessions::makeDescription(kCreator, localAddress());
    for (const resip::SdpMedium& line : offer.session().media()) {
        answer.session().addMedium(Sessions::refusedLine(line));
    }
    for (auto& [item, file] : files) {
        if (!file.isOpen() || file.line >= answer.session().media().size()) continue;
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
        if (!file.isOpen() || file.isActive != isActive) continue;
        FileMover& mover = mEngine.module()->mover();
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
    std::set<std::filesystem::path> places;
    for (auto& [item, file] : files) {
        file.state = FileState::Declined;
        if (file.detail.acceptedState != FileTransferItemState_Accepted) continue;
        const std::filesystem::path path = pathOf(file);
        if (!places.insert(path.lexically_normal()).second) {
            mEngine.fireError(*this, "Cannot store two files as " + path.string());
            continue;
        }
        file.state = FileState::Open;
        open(file);
        mEngine.module()->mover().receive(item, path, file.size);
    }
    accept();
    endDeclined();
}

void SipFileTransferInfo::cancel(SipFileTransferItemInfo& file) {
    file.detail.acceptedState = FileTransferItemState_Rejected;
    if (!isUnderway()) return;
    if (!mIsIncoming && file.state == FileState::Open) return send(file);
    mEngine.module()->mover().cancel(file.detail.handle);
}

void SipFileTransferInfo::send(SipFileTransferItemInfo& file) {
    file.state = FileState::Moving;
    FileMover& mover = mEngine.module()->mover();
    mover.send(file.detail.handle, pathOf(file), file.detail.fileSizeBytes);
    // The peer hears that this one does not come.
    if (file.detail.acceptedState == FileTransferItemState_Rejected) {
        mover.cancel(file.detail.handle);
    }
}

void SipFileTransferInfo::sendNext() {
    const auto next = std::find_if(files.begin(), files.end(), [](const auto& entry) {
        return entry.second.state == FileState::Open;
    });
    if (next != files.end()) send(next->second);
}

void SipFileTransferInfo::endDeclined() {
    for (const auto& [item, file] : files) {
        if (file.state == FileState::Declined) endItem(item, {Msrp::Outcome::Refused, {}});
    }
}

void SipFileTransferInfo::endItem(SipFileTransferItemHandle item, const FileMover::End& end) {
    const auto file = files.find(item);
    if (file == files.end() || file->second.state == FileState::Over) return;
    file->second.state = FileState::Over;
    if (!end.problem.empty()) mEngine.fireError(*this, end.problem);
    const bool isComplete = end.outcome == Msrp::Outcome::Delivered;
    if (mIsIncoming && !isComplete) {
        mEngine.names().giveBack(peer.uri().getAorLower().toString(),
                                 std::string(file->second.detail.localFileName));
    }
    mEngine.tell(
        *this, "SipFileTransferHandler::onFileTransferItemEnded",
        &SipFileTransferHandler::onFileTransferItemEnded,
        FileTransferItemEndedEvent{item, isComplete ? FileTransferItemEndReason_Complete
                                                    : FileTransferItemEndReason_Interrupted});
    if (!isUnderway()) return;
    if (!mIsIncoming) sendNext();
    const bool areAllOver = std::all_of(files.begin(), files.end(), [](const auto& one) {
        return one.second.state == FileState::Over;
    });
    if (!areAllOver) return;
    if (end.outcome == Msrp::Outcome::Lost) {
        lose();
    } else if (!mIsIncoming) {
        Invitation::end();
    } else {
        lose(kSenderPatienceMs);  // it is for him to hang up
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
        if (file.state != FileState::Declined) event.fileItems.push_back(file.detail);
    }
    mEngine.tell(*this, "SipFileTransferHandler::onFileTransferConfigured",
                 &SipFileTransferHandler::onFileTransferConfigured, event);
}

void SipFileTransferInfo::tellProgress(SipFileTransferItemHandle item, int percent) {
    if (files.at(item).state == FileState::Over) return;
    mEngine.tell(*this, "SipFileTransferHandler::onFileTransferItemProgress",
                 &SipFileTransferHandler::onFileTransferItemProgress,
                 FileTransferItemProgressEvent{item, static_cast<std::uint16_t>(percent)});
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
    for (int i = 0; i < kMostMoving; ++i) sendNext();
    endDeclined();
}

void SipFileTransferInfo::onEnded(EndReason reason, bool isLost, const resip::SipMessage* message) {
    for (const auto& [item, file] : files) {
        std::optional<FileMover::End> end;
        if (mEngine.module() && file.localUri.isValid()) {
            // The peer may have hung up faster than the last file's thread could tell us.
            end = mEngine.module()->mover().close(item);
        }
        endItem(item, end.value_or(FileMover::End{Msrp::Outcome::Cancelled, {}}));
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
