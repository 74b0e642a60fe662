/*
 * Takes each file from the queue to the server's store. add enters it in the map and at the
 * turnstile; when its turn comes, requestSlot asks the server for a place, and onSlot checks the
 * answer and starts the HTTP transfer. Cancelling, refusal and completion all pass through end,
 * which reports the result and frees the turn. The map keeps an upload alive, while waiting
 * callbacks hold weak pointers, so what arrives after its end is dropped.
 */
#include "FileUploads.h"

#include "xmpp/account/OrvXepHTTPFileUpload.h"
#include "xmpp/stream/Namespaces.h"

namespace Orvane::XmppFileTransfer {
namespace {

using XmppAccount::OrvXepHTTPFileUpload;

// Mode 2 turns the check off and mode 0 leaves it to the account; other values keep it on, so mode
// 1 checks even if ignoreCertVerification is set.
bool checksCertificate(const XmppAccount::XmppAccountImpl& account) {
    const unsigned mode = account.internalSettings().uploadCertVerificationMode;
    return mode != 2 && (mode != 0 || !account.settings().ignoreCertVerification);
}

// A line break in a value would start another header, since headersOf pastes the server's text in
// as it is.
bool isOneLine(const std::string& text) {
    return text.find_first_of("\r\n") == text.npos;
}

/// A server hands out the addresses and headers, but it is not to lead files anywhere in the clear.
bool isUsable(const OrvXepHTTPFileUpload& slot, bool isSafe) {
    const bool isSecure = resip::equalsNoCase(slot.putUrl.substr(0, 8), "https://");
    return !slot.putUrl.empty() && !slot.getUrl.empty() && (isSecure || !isSafe) &&
           isOneLine(slot.authorization) && isOneLine(slot.cookie);
}

std::list<std::string> headersOf(const OrvXepHTTPFileUpload& slot) {
    std::list<std::string> headers;
    if (!slot.authorization.empty()) headers.push_back("Authorization: " + slot.authorization);
    if (!slot.cookie.empty()) headers.push_back("Cookie: " + slot.cookie);
    return headers;
}

/// For the log.
std::string placeText(const FileUploads::Place& place) {
    return "transfer=" + std::to_string(place.transfer) + " item=" + std::to_string(place.item);
}

/// What stands behind it may let anybody in.
std::string withoutQuery(const std::string& url) {
    return url.substr(0, url.find('?'));
}

}  // namespace

// The handler hears nothing here. A transfer may outlast this object, but its callbacks find their
// weak pointers empty once mUploads is gone.
FileUploads::~FileUploads() {
    for (const auto& [item, upload] : mUploads) {
        if (upload->http) upload->http->cancel();
    }
}

void FileUploads::add(const Place& place, const Xmpp::Jid& service, const File& file) {
    const auto upload = std::make_shared<Upload>(Upload{place, service, file, {}, {}});
    // The map's pointer is the one that lasts: the turnstile gets a weak one, so a file cancelled
    // while it waits requests nothing.
    mUploads[place.item] = upload;
    mTurnstile.enter(place.item, "", [this, weak = std::weak_ptr(upload)] {
        if (const auto upload = weak.lock()) requestSlot(upload);
    });
}

void FileUploads::cancel(XmppFileTransferItemHandle item) {
    const auto upload = mUploads.find(item);
    if (upload != mUploads.end()) {
        // A copy, because end erases the map's entry and goes on using the upload.
        end(std::shared_ptr(upload->second), FileTransferItemEndReason_Cancelled);
    }
}

void FileUploads::cancelAll() {
    mTurnstile = {};  // nobody comes in for those who leave
    while (!mUploads.empty()) cancel(mUploads.begin()->first);
}

void FileUploads::requestSlot(const std::shared_ptr<Upload>& upload) {
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           "OrvXepHTTPFileUpload: " << placeText(upload->place) << " remote=" << upload->service
                                    << " file=" << upload->file.path.string()
                                    << " size=" << upload->file.size);
    Xmpp::Element iq("iq");
    iq.set("type", "get").set("to", upload->service.text());
    iq.add(OrvXepHTTPFileUpload::request(upload->file.name, upload->file.size));
    mAccount.stream()->ask(std::move(iq),
                           [this, weak = std::weak_ptr(upload)](const Xmpp::Element& answer) {
                               if (const auto upload = weak.lock()) onSlot(upload, answer);
                           });
}

void FileUploads::onSlot(const std::shared_ptr<Upload>& upload, const Xmpp::Element& answer) {
    // Looked at before the slot, because a refusal without addresses would otherwise end as
    // BadConnection.
    if (answer.child("error").child("file-too-large", Xmpp::XMLNS_HTTP_UPLOAD)) {
        LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
               "XmppFileTransferManagerImpl::handleIq(): file-too-large error for upload: "
                   << placeText(upload->place));
        return end(upload, FileTransferItemEndReason_FileTooLarge);
    }
    const auto slot = OrvXepHTTPFileUpload::read(answer);
    const bool isSafe = checksCertificate(mAccount);
    if (!isUsable(slot, isSafe)) {
        LOG_AT(Warning, LogSubsystem::XMPP_FILETRANSFER,
               "The server gives no usable place for an upload: " << errorCondition(answer));
        return end(upload, FileTransferItemEndReason_BadConnection);
    }
    LOG_AT(Info, LogSubsystem::XMPP_FILETRANSFER,
           "Put: " << withoutQuery(slot.putUrl)
                   << " Authorization: <redacted> Cookie: <redacted> Get: "
                   << withoutQuery(slot.getUrl));
    upload->url = slot.getUrl;
    const auto& internal = mAccount.internalSettings();
    // The callbacks come through the reactor and not from inside start, so http is set before end
    // can run. Strong pointers in them would make a ring: the upload owns http, and http its
    // callbacks.
    upload->http = HttpFileUpload::start(
        mPhone,
        {"account: " + std::string(mAccount.settings().username) +
             " handle: " + std::to_string(mAccount.handle()),
         placeText(upload->place), upload->file.path, upload->file.size, slot.putUrl,
         headersOf(slot), mAccount.settings().httpFileUploadTransferRate, isSafe,
         CurlPPSSL(mPhone->sslCipherOptions(), internal.uploadCertAcceptanceMode,
                   internal.uploadCertPath, internal.uploadCertFlag, "", "")},
        [this, weak = std::weak_ptr(upload)](int percent) {
            if (const auto upload = weak.lock()) mHandler.onProgress(upload->place, percent);
        },
        [this, weak = std::weak_ptr(upload)](FileTransferItemEndReason reason) {
            if (const auto upload = weak.lock()) end(upload, reason);
        });
}

// The entry goes before the handler is called, so that a cancel from inside onUploadEnded finds
// nothing and does not report twice. The handler must not destroy this object in that call,
// because the turnstile is still used after it.
void FileUploads::end(const std::shared_ptr<Upload>& upload, FileTransferItemEndReason reason) {
    if (upload->http) upload->http->cancel();
    mUploads.erase(upload->place.item);
    const bool isComplete = reason == FileTransferItemEndReason_Complete;
    mHandler.onUploadEnded(upload->place, reason, isComplete ? upload->url : "");
    mTurnstile.leave(upload->place.item);
}

}  // namespace Orvane::XmppFileTransfer
