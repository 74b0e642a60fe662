/*
 * Keeps a body as bytes and parses it on the first request; contents that were set are written out
 * at once.
 */
#include "MessageBody.h"

namespace resip {

MessageBody::MessageBody(std::unique_ptr<Contents> contents)
    : mWritten(std::make_shared<const std::string>(contents->bodyData())),
      mContents(std::move(contents)) {
    mBytes = *mWritten;
}

// Copies share the written text, so mBytes stays valid. Parsed contents are left behind and made
// anew on request.
MessageBody::MessageBody(const MessageBody& other)
    : mBytes(other.mBytes),
      mWritten(other.mWritten),
      mContents(mWritten ? other.mContents->clone() : nullptr) {}

// The type counts only for the call that parses; later calls return the same object.
const Contents* MessageBody::contents(const Mime& type) const {
    if (!mContents && !mBytes.empty()) {
        mContents = Contents::create({mBytes.data(), mBytes.size()}, type);
    }
    return mContents.get();
}

}  // namespace resip
