#pragma once

#include <cstddef>
#include <memory>
#include <string>

namespace Orvane::Json {

/// One message to a JSON API server: a JSON text, and bytes that may follow it. Written by the one
/// who creates it and only read once it is shared, so it needs no lock.
class JsonData {
public:
    virtual std::size_t getMessageSize() const = 0;
    virtual std::size_t getBinarySize() const = 0;
    virtual const char* getMessage() const = 0;  ///< zero-terminated
    virtual const char* getBinary() const = 0;
    virtual bool isBinary() const = 0;
    virtual void setBinary(const char* bytes, std::size_t length) = 0;
    virtual ~JsonData() = default;
};

class JsonDataImpl final : public JsonData {
public:
    JsonDataImpl() { mText.reserve(256); }

    std::size_t getMessageSize() const override { return mText.size(); }
    std::size_t getBinarySize() const override { return mBinary.size(); }
    const char* getMessage() const override { return mText.c_str(); }
    const char* getBinary() const override { return mBinary.data(); }
    bool isBinary() const override { return !mBinary.empty(); }
    void setBinary(const char* bytes, std::size_t length) override {
        mBinary.assign(bytes, length);
    }

    /// Where the message is written.
    std::string& text() { return mText; }

private:
    std::string mText;
    std::string mBinary;
};

/// Shares a message; copies may live on different threads.
class JsonDataPtr {
public:
    /// A new, empty message.
    JsonDataPtr() : mBody(std::make_shared<JsonDataImpl>()) {}

    JsonDataImpl& operator*() const noexcept { return *mBody; }
    JsonDataImpl* operator->() const noexcept { return mBody.get(); }

private:
    std::shared_ptr<JsonDataImpl> mBody;
};

}  // namespace Orvane::Json
