#pragma once

#include <vector>

#include "Contents.h"

namespace resip {

/// A body made of other bodies: RFC 2046 5.1.
class MultipartContents : public Contents {
public:
    using Parts = std::vector<std::unique_ptr<Contents>>;

    /// In order. Throws a ParseException when the boundary is missing, or there are more of them
    /// than anybody needs.
    const Parts& parts() const {
        checkParsed();
        return mParts;
    }

protected:
    using Contents::Contents;
    MultipartContents(const MultipartContents& other);
    MultipartContents& operator=(const MultipartContents& other);

    void append(std::unique_ptr<Contents> part);

private:
    void parse(ParseBuffer& in) override;
    void encodeParsed(std::ostream& out) const override;
    void addReceived(std::string_view part);

    Parts mParts;
    int mDepth = 1;
};

/// Bodies that have nothing to do with each other: a session description and a location. Or those
/// of multipart/alternative, of which we take the one that we know.
class MultipartMixedContents final : public MultipartContents {
public:
    MultipartMixedContents() : MultipartContents(Mime("multipart", "mixed")) {}
    using MultipartContents::MultipartContents;

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<MultipartMixedContents>(*this);
    }

    /// Changes the boundary, and with it getType().
    using MultipartContents::append;
};

/// A document and what it refers to by Content-ID: RFC 2387.
class MultipartRelatedContents final : public MultipartContents {
public:
    using MultipartContents::MultipartContents;

    std::unique_ptr<Contents> clone() const override {
        return std::make_unique<MultipartRelatedContents>(*this);
    }
};

}  // namespace resip
