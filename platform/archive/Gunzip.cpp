/*
 * Turns an input that is pulled block by block into one that yields the unpacked bytes, or the
 * same bytes if the first is not gzip's. next() fetches a block only once rest_ is used up, and
 * place_ decides whether that block is passed on, inflated or dropped. Inflated views point into
 * block_, which the next inflating call overwrites.
 */
#include "platform/archive/Gunzip.h"

#define ZLIB_CONST
#include <zlib.h>

namespace {

constexpr std::uint8_t firstByteOfGzip = 0x1f;  // no cpio archive begins with it
// With 16 added, zlib expects a gzip header and trailer instead of its own format.
constexpr int gzipWindowBits = 16 + MAX_WBITS;
constexpr std::size_t blockSize = 128 << 10;

class Gunzip {
public:
    explicit Gunzip(ArchiveInput input) : input_(std::move(input)) {
        CHECK(inflateInit2(&stream_, gzipWindowBits) == Z_OK);
    }
    Gunzip(const Gunzip&) = delete;
    ~Gunzip() { inflateEnd(&stream_); }

    Result<ByteView> next() {
        // A block may inflate to nothing, such as one that ends within the header. Returning that
        // would look like the end, so the loop goes on.
        for (;;) {
            if (rest_.empty()) rest_ = TRY(input_());
            // The input ends with an empty block. Inside a member that means it was cut short;
            // anywhere else it is the normal end.
            if (rest_.empty()) return place_ == Place::inMember ? archiveError(nullptr) : Result<ByteView>(rest_);

            if (place_ == Place::atStart || place_ == Place::afterMember) lookAtNextByte();
            if (place_ == Place::inPlainData) return std::exchange(rest_, {});
            // Nothing leaves this state, so all that follows is dropped, even a later 0x1f.
            if (place_ == Place::inPadding)
                rest_ = {};
            else if (const ByteView block = TRY(inflateSome()); !block.empty())
                return block;
        }
    }

private:
    enum class Place { atStart, inPlainData, inMember, afterMember, inPadding };

    void lookAtNextByte() {
        if (rest_.front() == firstByteOfGzip)
            place_ = Place::inMember;
        else
            place_ = place_ == Place::atStart ? Place::inPlainData : Place::inPadding;
    }

    // A member ends with its checksum, so input is left for as long as output is.
    Result<ByteView> inflateSome() {
        stream_.next_in = rest_.data();
        stream_.avail_in = rest_.size();
        stream_.next_out = block_.data();
        stream_.avail_out = block_.size();
        const int status = inflate(&stream_, Z_NO_FLUSH);
        if (status != Z_OK && status != Z_STREAM_END) return archiveError(stream_.msg);
        // zlib leaves the unread count in avail_in: with 30 of 100 bytes unread, the last 30 stay
        // for the next round.
        rest_ = rest_.last(stream_.avail_in);
        const ByteView block(block_.data(), stream_.next_out);
        if (status == Z_STREAM_END) {
            // Makes the stream ready for another member, as gzip files may be joined end to end.
            inflateReset(&stream_);
            place_ = Place::afterMember;
        }
        return block;
    }

    const ArchiveInput input_;
    ByteView rest_;
    Place place_ = Place::atStart;
    z_stream stream_{};
    Bytes block_ = Bytes(blockSize);
};

}  // namespace

ArchiveInput gunzipped(ArchiveInput input) {
    return [gunzip = std::make_shared<Gunzip>(std::move(input))] { return gunzip->next(); };
}
