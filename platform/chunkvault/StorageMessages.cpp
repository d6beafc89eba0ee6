/*
 * Cuts the next piece, at most pieceSizeMax bytes, out of a file that is being uploaded.
 */
#include "platform/chunkvault/StorageMessages.h"

#include <unistd.h>

#include <cerrno>

Result<ether::storage::Piece> ether::storage::Piece::read(int file, std::uint64_t from, std::uint64_t fileSize) {
    // Needs from below fileSize, since the difference is unsigned.
    Piece piece{Bytes(std::min<std::uint64_t>(pieceSizeMax, fileSize - from))};
    const ssize_t size = TEMP_FAILURE_RETRY(pread(file, piece.data.data(), piece.data.size(), from));
    if (size < 0) return errnoError(errno);
    if (size == 0) return posixError(posix::inputOutput, "the file has become shorter");
    piece.data.resize(size);
    return piece;
}
