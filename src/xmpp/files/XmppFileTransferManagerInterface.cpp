/*
 * Turns an application's calls about file transfers into work for the engine of one account. Calls
 * on an existing transfer go through postTo, which searches the engines for its handle, while the
 * two creating calls name an account and go through create. Handles are drawn before the work is
 * posted, so callers get a number at once and hear of failures through error events. A transfer
 * needs an address and files before it can start. Starting and accepting also need a file
 * permission: without it the transfer waits in mWaiting, and the grant repeats the call from the
 * beginning.
 */
#include "XmppFileTransferManagerInterface.h"

#include <algorithm>

namespace Orvane::XmppFileTransfer {

XmppFileTransferManager* XmppFileTransferManager::getInterface(Phone* phone) {
    return XmppFileTransferManagerInterface::get(phone, "XmppFileTransferManagerInterface");
}

XmppFileTransferManagerInterface::XmppFileTransferManagerInterface(
    PhoneInterface* phone, XmppAccount::XmppAccountInterface* accounts)
    : XmppFeatureModule(
          phone, accounts,
          {"XmppFileTransferManager", "XmppFileTransferManagerInterface", "file transfer"},
          LogSubsystem::XMPP_FILETRANSFER) {}

FilesThread& XmppFileTransferManagerInterface::filesThread() {
    // Made at the first call and kept; later calls return the same object.
    if (!mFilesThread) mFilesThread = std::make_unique<FilesThread>();
    return *mFilesThread;
}

// Runs work on the first engine that knows the transfer, or otherwise when none does. The search
// happens inside the posted closure, so it sees the transfers as they are then, not as they were
// when the caller asked. Everything is captured by value, as the caller's arguments may be gone by
// that time.
template <typename Work, typename Otherwise>
int XmppFileTransferManagerInterface::postTo(XmppFileTransferHandle transfer, Work work,
                                             Otherwise otherwise) {
    return post([=, this] {
        for (const auto& [account, engine] : engines()) {
            FileTransfer* const found = engine->find(transfer);
            if (!found) continue;
            // Work may fire events, and what they set off may change engines(). The copy keeps the
            // pointer usable even if the map's own entry goes.
            const auto kept = engine;
            return work(*kept, *found);
        }
        otherwise();
    });
}

// ---- Transfers and their files

template <typename Make>
void XmppFileTransferManagerInterface::create(XmppAccountHandle account,
                                              const std::string& operation,
                                              const std::string& handle, Make make) {
    post([=, this] {
        // The order of the checks matters: served must be known before its stream is asked for,
        // and engine is dereferenced only once it is known not to be end(). Errors go through
        // accounts(), since there may be no engine to report them. For account 3 without a
        // connection and new transfer 7, the text ends in "called before account is connected: 3,
        // XmppFileTransferHandle invalid: 7".
        const auto served = accounts().getImpl(account);
        const auto engine = engines().find(account);
        const std::string called = "XmppFileTransferManagerInterface::" + operation + " called ";
        const std::string id = std::to_string(account);
        if (!served) {
            accounts().fireError(called + "with invalid account handle: " + id + " " + handle);
        } else if (!served->stream()) {
            accounts().fireError(called + "before account is connected: " + id + ", " + handle);
        } else if (engine == engines().end()) {
            accounts().fireError("XmppFileTransferManager::" + operation +
                                 " before XmppFileTransferManager::setHandler");
        } else {
            make(*engine->second);
        }
    });
}

XmppFileTransferHandle XmppFileTransferManagerInterface::createFileTransfer(
    XmppAccountHandle account) {
    // Returned even if the posted creation fails. No engine then knows the number, and later calls
    // with it take the otherwise path of postTo.
    const XmppFileTransferHandle transfer = nextHandle();
    create(account, "createFileTransfer",
           "XmppFileTransferHandle invalid: " + std::to_string(transfer),
           [=](XmppFileTransferManagerImpl& engine) { engine.create(transfer); });
    return transfer;
}

XmppFileTransferItemHandle XmppFileTransferManagerInterface::createFileTransferItem(
    XmppAccountHandle account) {
    const XmppFileTransferItemHandle item = nextItemHandle();
    // The item is filed with the account's engine alone and belongs to no transfer yet; a
    // transfer's own list stays empty until it is configured.
    create(account, "createFileTransferItem",
           "XmppFileTransferItemHandle invalid: " + std::to_string(item),
           [=](XmppFileTransferManagerImpl& engine) { engine.createItem(item); });
    return item;
}

int XmppFileTransferManagerInterface::addParticipant(XmppFileTransferHandle transfer,
                                                     const orv::string& targetAddress) {
    return postTo(
        transfer,
        [=](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
            // A later valid address replaces an earlier one, while one that cannot be parsed
            // leaves the earlier one in place.
            if (const Xmpp::Jid address(targetAddress.view()); address) {
                info.remote = address;
            } else {
                engine.fireError(transfer, "Failed to parse participant URI '" +
                                               std::string(targetAddress.view()) + "'");
            }
        },
        [=, this] {
            accounts().fireError(
                "XmppFileTransferManager::addParticipant called with invalid fileTransfer "
                "handle: " +
                std::to_string(transfer));
        });
}

int XmppFileTransferManagerInterface::configureFileTransferItems(
    XmppFileTransferHandle transfer, const orv::vector<XmppFileTransferItemDetail>& items) {
    return postTo(transfer, [=](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        for (const XmppFileTransferItemDetail& item : items) engine.configure(info, item);
    });
}

int XmppFileTransferManagerInterface::start(XmppFileTransferHandle transfer) {
    return postTo(transfer, [=, this](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        if (!info.remote) {
            engine.fireError(transfer, "Cannot start file transfer. Invalid remote address");
        } else if (info.items.empty()) {
            engine.fireError(transfer, "Cannot start file transfer. No files have been added");
        } else if (mayUse(engine, info, Permission_ReadFiles)) {
            engine.start(info);
        }
    });
}

int XmppFileTransferManagerInterface::end(XmppFileTransferHandle transfer) {
    return postTo(transfer, [=, this](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        // Dropped from the waiting lists of all permissions first, so that a later grant does not
        // take up a transfer that was ended.
        for (auto& [permission, waiting] : mWaiting) waiting.erase(transfer);
        engine.end(info);
    });
}

int XmppFileTransferManagerInterface::accept(XmppFileTransferHandle transfer) {
    return postTo(transfer, [this](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        if (mayUse(engine, info, Permission_WriteFiles)) engine.accept(info);
    });
}

int XmppFileTransferManagerInterface::reject(XmppFileTransferHandle transfer,
                                             const orv::string& reason) {
    return postTo(transfer, [=](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        engine.reject(info, std::string(reason.view()));
    });
}

int XmppFileTransferManagerInterface::cancelItem(XmppFileTransferHandle transfer,
                                                 XmppFileTransferItemHandle item) {
    // The transfer's handle alone finds the engine. The item is passed on without a check that it
    // belongs there.
    return postTo(transfer, [=](XmppFileTransferManagerImpl& engine, FileTransfer& info) {
        engine.cancelItem(info, item);
    });
}

// ---- Permissions

bool XmppFileTransferManagerInterface::mayUse(const XmppFileTransferManagerImpl& engine,
                                              const FileTransfer& transfer, Permission permission) {
    // One file without permission holds back the whole transfer. An item the engine doesn't know
    // has no path to ask about and counts as allowed, as does an empty list.
    const bool isAllowed =
        std::all_of(transfer.items.begin(), transfer.items.end(), [&](const auto item) {
            const FileItem* const file = engine.findItem(item);
            return !file || phone()->hasPermission(permission, file->localPath.string());
        });
    if (isAllowed) return true;
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           (permission == Permission_ReadFiles ? "Cannot read file due to missing permission"
                                               : "Cannot write file due to missing permission"));
    // Queued before the request goes out, so that even an immediate grant finds it.
    mWaiting[permission].insert(transfer.handle);
    phone()->requestPermissions(0, {permission});
    return false;
}

void XmppFileTransferManagerInterface::onPermissionGranted(int, Permission permission) {
    if (permission == Permission_ReadFiles) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "Granted read file permission. Sending pending outgoing files");
    } else if (permission == Permission_WriteFiles) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "Granted write file permission. Accepting pending incoming files");
    } else {
        // Without this return the loop below would treat any other permission as one to accept
        // files.
        return;
    }
    // The list is emptied before the loop, because start and accept may come back to mayUse and
    // queue the same transfer again. That entry then waits for the next grant instead of
    // disturbing this iteration.
    for (const auto transfer : std::exchange(mWaiting[permission], {})) {
        permission == Permission_ReadFiles ? start(transfer) : accept(transfer);
    }
}

}  // namespace Orvane::XmppFileTransfer
