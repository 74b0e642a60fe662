/*
 * Keeps one zlib stream per direction for the life of the object. Each call builds on what earlier
 * ones left in the stream, so data has to pass through in order and without gaps. `decompress`
 * sets the input once and calls `next` until a piece comes back empty. Both directions share one
 * buffer: a piece is good only until the next call of `next` or `compress`.
 */
#include "ZlibLayer.h"

#include <zlib.h>

#include <new>

namespace Orvane::Xmpp {

struct ZlibLayer::Streams {
    z_stream out{};
    z_stream in{};
    char buffer[1 << 14];
};

ZlibLayer::ZlibLayer() : mStreams(std::make_unique<Streams>()) {
    if (deflateInit(&mStreams->out, Z_DEFAULT_COMPRESSION) != Z_OK ||
        inflateInit(&mStreams->in) != Z_OK) {
        throw std::bad_alloc();
    }
}

ZlibLayer::~ZlibLayer() {
    deflateEnd(&mStreams->out);
    inflateEnd(&mStreams->in);
}

std::string ZlibLayer::compress(std::string_view plain) {
    z_stream& stream = mStreams->out;
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(plain.data()));
    stream.avail_in = static_cast<uInt>(plain.size());
    std::string result;
    // A full buffer may mean that more output waits. The sync flush lets the other side decode all
    // of `plain` without waiting for later data.
    do {
        stream.next_out = reinterpret_cast<Bytef*>(mStreams->buffer);
        stream.avail_out = sizeof mStreams->buffer;
        deflate(&stream, Z_SYNC_FLUSH);
        result.append(mStreams->buffer, sizeof mStreams->buffer - stream.avail_out);
    } while (stream.avail_out == 0);
    return result;
}

void ZlibLayer::setInput(std::string_view compressed) {
    mStreams->in.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(compressed.data()));
    mStreams->in.avail_in = static_cast<uInt>(compressed.size());
}

bool ZlibLayer::next(std::string_view& piece) {
    z_stream& stream = mStreams->in;
    stream.next_out = reinterpret_cast<Bytef*>(mStreams->buffer);
    stream.avail_out = sizeof mStreams->buffer;
    const int result = inflate(&stream, Z_SYNC_FLUSH);
    piece = {mStreams->buffer, sizeof mStreams->buffer - stream.avail_out};
    // Z_BUF_ERROR here means that the input is used up, which is no failure. At the end of the
    // stream the last piece still gets through; the call after it yields nothing and returns
    // false.
    return result == Z_OK || result == Z_BUF_ERROR || (result == Z_STREAM_END && !piece.empty());
}

}  // namespace Orvane::Xmpp
