/*
 * Keeps passes as one JSON file each, named by the pass's identifier, so a pass that is added
 * again goes to the same file. Additions run through perform and answer by callback, while
 * listing, reading and removing work on the caller's queue. An identifier from a caller becomes a
 * path through fileOf, and load sends its .json entries through pass, so a listed pass has met the
 * same checks as one asked for by name.
 */
#include "platform/passes/PassLibrary.h"

#include <cerrno>

#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/RegularFile.h"

namespace {
constexpr Log passes_log{"passes"};
}

bool PassLibrary::canAddPasses() {
    const std::string deviceClass = Facts().get(facts::deviceClass);
    return deviceClass != "tv-box" && deviceClass != "audio-accessory";
}

void PassLibrary::addPasses(std::vector<WalletPass> passes, std::function<void(AddStatus)> done) {
    auto add = [this, passes = std::move(passes)] {
        Error last;
        for (const WalletPass& pass : passes) {
            const Error error = storeFile(pass.uniqueID + ".json", pass.data).error();
            if (error) passes_log.error("Pass %@ was not added: %@", pass.uniqueID, last = error);
        }
        return last;
    };
    perform<void>(std::move(add), [done = std::move(done)](const Result<void>& added) {
        // Posted after a failure too: with one bad pass among three, two are stored although the
        // status is failed.
        NotifyName(walletPassesChangedName).post();
        done(added ? AddStatus::added : AddStatus::failed);
    });
}

Result<std::vector<WalletPass>> PassLibrary::load() const {
    const std::vector<std::string> names = TRY(entryNames());
    std::vector<WalletPass> found;
    for (const std::string& name : names) {
        const Path file = name;
        // An entry with another extension is logged and skipped like a damaged pass; a folder that
        // cannot be listed fails the whole load.
        if (auto read = file.extension() == ".json" ? pass(file.stem().native()) : posixError(posix::badMessage))
            found.push_back(*std::move(read));
        else
            passes_log.error("Pass %@ is left out: %@", name, read.error());
    }
    return found;
}

Result<WalletPass> PassLibrary::pass(std::string_view uniqueID) const {
    WalletPass read = TRY(WalletPass::fromData(TRY(readRegularFile(TRY(fileOf(uniqueID)), WalletPass::sizeMax))));
    // The content yields its own identifier, so a valid pass copied under another pass's name is
    // refused.
    if (read.uniqueID != uniqueID) return posixError(posix::badMessage, "the file has been changed");
    return read;
}

Result<void> PassLibrary::removePass(std::string_view uniqueID) const {
    std::error_code problem;
    // Without a file, remove gives false and no error code, which becomes ENOENT: removing a pass
    // twice fails the second time and posts nothing.
    if (!std::filesystem::remove(TRY(fileOf(uniqueID)), problem)) return errnoError(problem ? problem.value() : ENOENT);
    NotifyName(walletPassesChangedName).post();
    return {};
}

// Identifiers come from links, so only a digest may name a file.
Result<Path> PassLibrary::fileOf(std::string_view uniqueID) const {
    if (!fromHex(uniqueID)) return posixError(posix::invalidArgument, "that is not the name of a pass");
    return folder / (std::string(uniqueID) + ".json");
}
