#pragma once

#include "platform/chunkvault/Receipt.h"
#include "platform/ether/Frame.h"
#include "platform/values/Result.h"

// The messages of ServiceID::storage. A channel carries one transfer, and closing it gives that up.
namespace ether::storage {

inline constexpr std::size_t pieceSizeMax = 1 << 20;
inline constexpr int unansweredPiecesMax = 2;

// Its pieces follow. Answered with Stored once all are there.
struct Upload {
    static constexpr std::uint8_t number = 1;
    std::uint64_t size = 0;
    bool keep = false;

    static void fields(auto& upload, auto field) {
        field("size", upload.size);
        field("keep", upload.keep);
    }
};

struct Piece {
    static constexpr std::uint8_t number = 2;
    Bytes data;

    static Result<Piece> read(int file, std::uint64_t from, std::uint64_t fileSize);
    static void fields(auto& piece, auto field) { field("data", piece.data); }
};

using Taken = MessageWithoutFields<3>;  // one for each piece

template <std::uint8_t messageNumber>
struct AboutFile : chunkvault::Receipt {
    static constexpr std::uint8_t number = messageNumber;
};

using Stored = AboutFile<4>;
using Fetch = AboutFile<5>;   // answered with the pieces, and then Done
using Remove = AboutFile<6>;  // answered with Done

struct Done {
    static constexpr std::uint8_t number = 7;
    int code = 0;  // a posix::Code; with one it may come at any time

    static void fields(auto& done, auto field) { field("code", done.code); }
};

}  // namespace ether::storage
