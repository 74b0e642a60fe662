#pragma once

#include "Contents.h"

namespace resip {

/// Makes the bodies of one media type. While it lives, also before `main`, messages and multipart
/// bodies with that type get a `T`.
class ContentsFactoryBase {
public:
    virtual std::unique_ptr<Contents> make(const HeaderFieldValue& bytes,
                                           const Mime& type) const = 0;

protected:
    explicit ContentsFactoryBase(const Mime& type);
    virtual ~ContentsFactoryBase();
    ContentsFactoryBase(const ContentsFactoryBase&) = delete;
    ContentsFactoryBase& operator=(const ContentsFactoryBase&) = delete;

private:
    const Data mKey;
};

template <typename T>
class ContentsFactory final : public ContentsFactoryBase {
public:
    explicit ContentsFactory(const Mime& type) : ContentsFactoryBase(type) {}
    std::unique_ptr<Contents> make(const HeaderFieldValue& bytes, const Mime& type) const override {
        return std::make_unique<T>(bytes, type);
    }
};

}  // namespace resip
