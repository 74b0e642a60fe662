#include "SipFileTransferManagerInterface.h"

#include <algorithm>

#include "SipFileTransferManagerImpl.h"

namespace Orvane {
namespace SipFileTransfer {

SipFileTransferManager* SipFileTransferManager::getInterface(Phone* phone) {
    return SipFileTransferManagerInterface::get(phone, "SipFileTransferManagerInterface");
}

SipFileTransferManagerInterface::SipFileTransferManagerInterface(
    PhoneInterface* phone, SipAccount::SipAccountInterface* accounts)
    : FeatureModule(phone, accounts, {"SipFileTransferManager"}), mPhone(phone) {}

Msrp::FileMover& SipFileTransferManagerInterface::mover() {
    Msrp::FileMover::Handler& handler = *this;
    if (!mMover) mMover = std::make_unique<Msrp::FileMover>(*sdkReactor(), handler);
    return *mMover;
}

template <typename Work>
void SipFileTransferManagerInterface::with(SipFileTransferHandle transfer, Work work) {
    for (const auto& [account, engine] : engines()) {
        if (SipFileTransferInfo* const info = engine->find(transfer)) return work(*engine, *info);
    }
}

template <typename Work>
int SipFileTransferManagerInterface::postTo(SipFileTransferHandle transfer, Work work) {
    return post([=, this] { with(transfer, work); });
}

void SipFileTransferManagerInterface::seek(SipFileTransferHandle transfer,
                                           SipFileTransferItemHandle item,
                                           const std::filesystem::path& path) {
    mover().look(path, [=, this](std::optional<std::uint64_t> size) {
        with(transfer, [=](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
            engine.addFile(info, item, size);
        });
    });
}

template <typename Make>
void SipFileTransferManagerInterface::create(SipAccountHandle account, const char* operation,
                                             unsigned int handle, Make make) {
    post([=, this] {
        const auto engine = engines().find(account);
        if (engine == engines().end()) return;
        const std::string called =
            "SipFileTransferManagerInterface::" + std::string(operation) + " called ";
        const std::string what =
            std::to_string(account) + ", handle invalid: " + std::to_string(handle);
        if (!accounts().getAccount(account)->isEnabled()) {
            fireError(called + "before account enabled: " + what);
        } else if (!make(*engine->second)) {
            fireError(called + "but DUM is not available: " + what);
        }
    });
}

SipFileTransferItemHandle SipFileTransferManagerInterface::createFileTransferItem(
    SipAccountHandle account) {
    const SipFileTransferItemHandle item = nextItemHandle();
    create(account, "createFileTransferItem", item,
           [=](SipFileTransferManagerImpl& engine) { return engine.createItem(item); });
    return item;
}

SipFileTransferHandle SipFileTransferManagerInterface::createFileTransfer(
    SipAccountHandle account) {
    const SipFileTransferHandle transfer = nextHandle();
    create(account, "createFileTransfer", transfer,
           [=](SipFileTransferManagerImpl& engine) { return engine.create(transfer); });
    return transfer;
}

int SipFileTransferManagerInterface::addParticipant(SipFileTransferHandle transfer,
                                                    const orv::string& address) {
    return postTo(transfer, [=](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
        engine.addParticipant(info, address);
    });
}

int SipFileTransferManagerInterface::configureFileTransferItems(
    SipFileTransferHandle transfer, const orv::vector<SipFileTransferItemDetail>& items) {
    return postTo(transfer, [=](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
        for (const SipFileTransferItemDetail& item : items) engine.configure(info, item);
    });
}

int SipFileTransferManagerInterface::start(SipFileTransferHandle transfer) {
    return postTo(transfer, [](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
        engine.start(info);
    });
}

int SipFileTransferManagerInterface::provisionalAccept(SipFileTransferHandle transfer) {
    return postTo(transfer,
                  [](SipFileTransferManagerImpl&, SipFileTransferInfo& info) { info.ring(); });
}

int SipFileTransferManagerInterface::accept(SipFileTransferHandle transfer) {
    return postTo(transfer, [this](SipFileTransferManagerImpl&, SipFileTransferInfo& info) {
        if (mayUse(info, Permission_WriteFiles)) info.take();
    });
}

int SipFileTransferManagerInterface::reject(SipFileTransferHandle transfer,
                                            unsigned int rejectReasonCode) {
    return postTo(transfer, [=](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
        engine.reject(info, rejectReasonCode);
    });
}

int SipFileTransferManagerInterface::end(SipFileTransferHandle transfer) {
    return postTo(transfer,
                  [=, this](SipFileTransferManagerImpl& engine, SipFileTransferInfo& info) {
                      for (auto& [permission, waiting] : mWaiting) waiting.erase(transfer);
                      engine.end(info);
                  });
}

int SipFileTransferManagerInterface::cancelItem(SipFileTransferHandle transfer,
                                                SipFileTransferItemHandle item) {
    return postTo(transfer, [=](SipFileTransferManagerImpl&, SipFileTransferInfo& info) {
        const auto file = info.files.find(item);
        if (file != info.files.end()) info.cancel(file->second);
    });
}

// ---- Permissions

bool SipFileTransferManagerInterface::mayUse(const SipFileTransferInfo& transfer,
                                             Permission permission) {
    const bool isAllowed =
        std::all_of(transfer.files.begin(), transfer.files.end(), [&](const auto& entry) {
            const SipFileTransferItemDetail& file = entry.second.detail;
            return mPhone->hasPermission(permission, file.localFilePath + "/" + file.localFileName);
        });
    if (isAllowed) return true;
    LOG_AT(Info, LogSubsystem::SIP_FILETRANSFER,
           (permission == Permission_ReadFiles ? "Cannot send file due to missing permission"
                                               : "Cannot accept file due to missing permission"));
    mWaiting[permission].insert(transfer.handle);
    mPhone->requestPermissions(0, {permission});
    return false;
}

void SipFileTransferManagerInterface::onPermissionGranted(int, Permission permission) {
    if (permission == Permission_ReadFiles) {
        LOG_AT(Info, LogSubsystem::SIP_FILETRANSFER,
               "Granted read file permission. Sending pending outgoing files.");
    } else if (permission == Permission_WriteFiles) {
        LOG_AT(Info, LogSubsystem::SIP_FILETRANSFER,
               "Granted write file permission. Accepting pending incoming files.");
    } else {
        return;
    }
    for (const auto transfer : std::exchange(mWaiting[permission], {})) {
        permission == Permission_ReadFiles ? start(transfer) : accept(transfer);
    }
}

// ---- The files

void SipFileTransferManagerInterface::onFileProgress(SipFileTransferItemHandle item, int percent) {
    for (const auto& [account, engine] : engines()) {
        if (SipFileTransferInfo* const transfer = engine->transferOf(item)) {
            return transfer->tellProgress(item, percent);
        }
    }
}

void SipFileTransferManagerInterface::onFileEnded(SipFileTransferItemHandle item,
                                                  Msrp::FileMover::End end) {
    for (const auto& [account, engine] : engines()) {
        if (SipFileTransferInfo* const transfer = engine->transferOf(item)) {
            return transfer->endItem(item, end);
        }
    }
}

}  // namespace SipFileTransfer
}  // namespace Orvane
