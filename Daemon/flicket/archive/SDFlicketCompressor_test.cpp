/*
 * Checks the codec against chunks built and read with plain zlib, so that an error made alike in
 * both directions would still show. decode() feeds prepared chunks to a receiving codec, and
 * encode() collects what a sending one puts into its stream. Both run the codec's stream task in
 * the background of a test device, as its calls block.
 */
#include "Daemon/flicket/archive/SDFlicketCompressor.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "platform/archive/TestArchives.h"
#include "platform/testing/TestWorld.h"

using testArchives::randomText;

namespace {

std::string chunk(std::uint32_t header, const std::string& payload) {
    Bytes word;
    appendBigEndian(word, header, 4);
    return std::string(asText(word)) + payload;
}

std::string stored(const std::string& block) { return chunk(0x80000000 | block.size(), block); }

// Calls zlib's own compress(). It sets size from the room offered to the length used, which then
// goes into the header.
std::string compressed(const std::string& block) {
    uLongf size = compressBound(block.size());
    Bytes payload(size);
    compress(payload.data(), &size, asBytes(block).data(), block.size());
    return chunk(size, std::string(asText(payload).substr(0, size)));
}

struct Compressor : testing::Test {
    using Direction = SDFlicketCompressor::Direction;

    Result<std::string> decode(std::string_view chunks, const Error& end = {}) {
        const auto stream = std::make_shared<BoundPair>(world.engine);
        // The pieces are 1, 2, 3 and more bytes long, so headers and payloads are cut at changing
        // places. The first header alone is spread over three pieces.
        for (std::size_t size = 1; !chunks.empty(); chunks.remove_prefix(std::min(size++, chunks.size())))
            *stream->push(toBytes(chunks.substr(0, size)));
        stream->closeWriter(end);

        return device.run([&]() -> Result<std::string> {
            const auto codec = std::make_shared<SDFlicketCompressor>(Program::current(), Direction::read, stream);
            Program::current().background([codec] { codec->executeReadWithAdaptiveCompression(); });
            std::string archive;
            for (ByteView block; !(block = TRY(codec->read())).empty();) archive += asText(block);
            return archive;
        });
    }

    std::string encode(const std::vector<std::string>& files) {
        const auto stream = std::make_shared<BoundPair>(world.engine);
        return device.run([&] {
            const auto codec = std::make_shared<SDFlicketCompressor>(Program::current(), Direction::write, stream);
            Program::current().background([codec] { codec->executeWriteWithAdaptiveCompression(); });
            // Writing needs a task of its own: it blocks when the blocks or the stream are full,
            // and the loop below is what empties the stream.
            Program::current().background([codec, &files] {
                for (const std::string& file : files) {
                    *codec->write(asBytes(file));
                    codec->fileComplete();
                }
                *codec->finish();
            });
            std::string chunks;
            for (Bytes block; !(block = *stream->read()).empty();) chunks += asText(block);
            return chunks;
        });
    }

    TestWorld world{7};
    TestDevice& device = world.addDevice();
};

TEST_F(Compressor, ReadsAnotherWritersChunks) {
    const std::string random = randomText(codecBlockSize), text(codecBlockSize, 't');
    EXPECT_EQ(*decode(""), "");
    // The empty chunks in the middle must not be taken for the end. The compressed random block is
    // longer than codecBlockSize and must still be accepted.
    EXPECT_TRUE(*decode(stored("12345") + compressed(text) + stored("") + compressed("") + compressed(random) +
                        stored(random) + compressed("end")) == "12345" + text + random + random + "end");
}

TEST_F(Compressor, RefusesChunksThatNoWriterSends) {
    const std::string good = compressed(std::string(5000, 't')), tooMuch(codecBlockSize + 1, 't');
    std::string wrongChecksum = good;
    // The last byte belongs to the checksum of the zlib stream, so the data still unfolds and only
    // the check fails.
    wrongChecksum.back() ^= 1;
    // In the case without a checksum, 8 is the chunk's header of 4 bytes and the checksum of 4.
    const std::pair<const char*, std::string> cases[] = {
        {"2 GiB compressed", chunk(0x7fffffff, "x")},
        {"2 GiB stored", chunk(0xffffffff, "x")},
        {"one byte too many", stored(tooMuch)},
        {"unfolds too far", compressed(tooMuch)},
        {"no zlib stream", chunk(5, "hello")},
        {"empty zlib stream", chunk(0, "")},
        {"zlib stream without its checksum", chunk(good.size() - 8, good.substr(4, good.size() - 8))},
        {"wrong checksum", wrongChecksum},
        {"cut in the header", good.substr(0, 2)},
        {"cut in the payload", stored("12345").substr(0, 7)},
    };
    // A good chunk goes first, so the error must also come through after data was delivered.
    for (const auto& [name, chunks] : cases) EXPECT_EQ(decode(good + chunks).error().code, posix::inputOutput) << name;
    // An error of the stream itself is passed on unchanged, not turned into a damaged archive.
    EXPECT_EQ(decode(good, posixError(posix::connectionReset)).error().code, posix::connectionReset);
}

TEST_F(Compressor, WritesWhatZlibReadsAndStoresTheRestOfARandomFile) {
    EXPECT_EQ(encode({}), "");
    // Makes 40 chunks of random data, then 3 of text, the last with 9 bytes.
    const std::vector<std::string> files{randomText(40 * codecBlockSize), std::string(2 * codecBlockSize + 9, 't')};
    const std::string chunks = encode(files);

    std::string archive, kinds;
    for (ByteView rest = asBytes(chunks); !rest.empty();) {
        const std::uint32_t header = readBigEndian(rest.first(4));
        const ByteView payload = rest.subspan(4, header & 0x7fffffff);
        rest = rest.subspan(4 + payload.size());
        kinds += header >> 31 ? 's' : 'c';
        Bytes block(codecBlockSize);
        uLongf size = block.size();
        if (kinds.back() == 'c') {
            ASSERT_EQ(uncompress(block.data(), &size, payload.data(), payload.size()), Z_OK);
        }
        archive += kinds.back() == 'c' ? asText(block).substr(0, size) : asText(payload);
    }
    EXPECT_TRUE(archive == files[0] + files[1]);
    // Chunks 11 to 28 are left open, since the change to storing need not come at a fixed chunk.
    // From 29 on the other 11 random ones are stored, and the next file is compressed again from
    // its first chunk.
    EXPECT_EQ(kinds.substr(0, 11), std::string(11, 'c'));
    EXPECT_EQ(kinds.substr(29), std::string(11, 's') + "ccc");
}

}  // namespace
