#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/chunkvault/StorageMessages.h"
#include "platform/crypto/Sha256.h"

namespace etherd {

// Keeps files for devices that are online. A file counts from the moment at which its row is written, which is after it
// is whole and synced; whatever else lies in the folder is removed at the start. It goes a month after another person
// has first fetched it, or after the last message of its owner has stopped waiting; and after a year in any case.
class StorageService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::storage;
    static constexpr std::uint64_t fileSizeMax = 16ull << 30;
    static constexpr std::size_t transfersMax = 64;  // of one device at a time

    static Result<std::unique_ptr<Service>> open(Neighbourhood& neighbourhood);
    StorageService(Neighbourhood& neighbourhood, sql::Database database);

    // For services whose records name files.
    Result<void> keep(
        const chunkvault::Receipt& receipt);           // from now on until remove(); fails if there is no such file
    void discard(const chunkvault::Receipt& receipt);  // unless it is kept
    Result<void> remove(const std::string& url);

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;

private:
    struct Passing {
        Caller* caller;
        chunkvault::Receipt receipt;
        Descriptor file;
        std::optional<Sha256> digest;  // of an upload
        bool keep = false;
        std::uint64_t moved = 0;
        int unanswered = 0;
    };

    Result<void> serve(Caller& caller, const Frame& frame);
    Result<void> beginUpload(Caller& caller, const ether::storage::Upload& upload);
    Result<void> take(Passing& upload, const Bytes& piece);
    Result<void> completeIfWhole(Passing& upload);
    Result<void> beginFetch(Caller& caller, const chunkvault::Receipt& receipt);
    Result<void> sendPieces(Passing& fetch);
    void end(Caller& caller, int code);

    Result<void> check(const chunkvault::Receipt& receipt);
    Result<void> removeStrays();
    Result<void> sweep();
    Path fileOf(const std::string& url) const;
    std::int64_t now() const { return neighbourhood_.queue->engine.wallTime().since1970; }

    Neighbourhood& neighbourhood_;
    sql::Database database_;
    const Path folder_ = neighbourhood_.storage.folder / "files";
    std::map<std::uint64_t, Passing> passing_;
};

}  // namespace etherd
