#pragma once

#include <map>
#include <memory>

#include "HttpFileUpload.h"
#include "Turnstile.h"
#include "XmppFilePassage.h"
#include "xmpp/account/XmppAccountImpl.h"

namespace Orvane::XmppFileTransfer {

/// Uploads the files of one account to its server (XEP-0363), two at a time. On the worker.
class FileUploads {
public:
    using Place = XmppFilePassage::Place;
    class Handler {
    public:
        virtual void onProgress(const Place& place, int percent) = 0;
        /// Once for each. Where others can fetch the file, when it is complete.
        virtual void onUploadEnded(const Place& place, FileTransferItemEndReason reason,
                                   const std::string& url) = 0;

    protected:
        ~Handler() = default;
    };
    struct File {
        std::filesystem::path path;
        std::uint64_t size = 0;
        std::string name;  ///< under which others get it
    };

    FileUploads(XmppAccount::XmppAccountImpl& account, PhoneInterface* phone, Handler& handler)
        : mAccount(account), mPhone(phone), mHandler(handler) {}
    ~FileUploads();

    void add(const Place& place, const Xmpp::Jid& service, const File& file);
    /// Nothing for one that is not under way.
    void cancel(XmppFileTransferItemHandle item);
    void cancelAll();

private:
    struct Upload {
        Place place;
        Xmpp::Jid service;
        File file;
        std::string url;
        std::shared_ptr<HttpFileUpload> http;  ///< null before there is a place for it
    };

    void requestSlot(const std::shared_ptr<Upload>& upload);
    void onSlot(const std::shared_ptr<Upload>& upload, const Xmpp::Element& answer);
    void end(const std::shared_ptr<Upload>& upload, FileTransferItemEndReason reason);

    XmppAccount::XmppAccountImpl& mAccount;
    PhoneInterface* const mPhone;
    Handler& mHandler;
    Turnstile mTurnstile;
    std::map<XmppFileTransferItemHandle, std::shared_ptr<Upload>> mUploads;  ///< the only owner
};

}  // namespace Orvane::XmppFileTransfer
