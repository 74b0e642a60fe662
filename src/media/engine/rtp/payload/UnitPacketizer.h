#pragma once

#include <vector>

#include "VideoPacketizer.h"
#include "base/ByteWriter.h"

namespace webrtc {
inline namespace engine {

/// What H.264 and H.265 have in common in RTP: small NAL units travel together, large ones in
/// pieces; or each unit is a packet.
class UnitPacketizer : public VideoPacketizer {
public:
    bool start(const EncodedImage& image, std::size_t room) final;
    std::size_t next(std::span<std::uint8_t> out, bool& last) final;

protected:
    using Unit = std::span<const std::uint8_t>;

    /// `headerSize`: of a unit, in bytes. `single`: each unit is a packet.
    UnitPacketizer(std::size_t headerSize, bool single)
        : mHeaderSize(headerSize), mIsSingle(single) {}

    /// What stands before units that travel together: as long as the header of a unit.
    virtual void writeTogether(resip::ByteWriter& out, std::span<const Unit> units) const = 0;
    /// What stands before a piece of a unit: one byte longer.
    virtual void writePiece(resip::ByteWriter& out, Unit unit, bool first, bool last) const = 0;

private:
    std::size_t countTogether() const;
    void beginPieces();
    std::size_t nextPiece(std::span<std::uint8_t> out);

    const std::size_t mHeaderSize;
    const bool mIsSingle;
    std::size_t mRoom = 0;
    std::vector<Unit> mUnits;
    std::size_t mUnit = 0;  // the next
    Unit mRest;             // of it, without its header; empty: no piece has left
    std::size_t mPieceSize = 0;
};

}  // namespace engine
}  // namespace webrtc
