#include "platform/passes/PassLibrary.h"

#include "platform/crypto/Digest.h"
#include "platform/log/Log.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Json.h"
#include "platform/values/RegularFile.h"

namespace {
constexpr Log passes_log{"passes"};
}

Result<WalletPass> WalletPass::fromData(Bytes data) {
    if (data.size() > sizeMax) return posixError(posix::fileTooLarge);
    auto description = TRY(json::readDictionary(asText(data))).at("description").to<std::string>();
    if (!description) return posixError(posix::badMessage, "the pass has no description");
    return WalletPass{toHex(sha256(data)), std::move(*description), std::move(data)};
}

bool PassLibrary::canAddPasses() {
    const std::string deviceClass = Facts().get(facts::deviceClass);
    return deviceClass != "tv-box" && deviceClass != "audio-accessory";
}

void PassLibrary::addPasses(std::vector<WalletPass> passes, std::function<void(AddStatus)> done) {
    auto add = [this, passes = std::move(passes)] {
        Error last;
        for (const WalletPass& pass : passes) {
            const Error error = storeFile(pass.identifier + ".json", pass.data).error();
            if (error) passes_log.error("Pass %@ was not added: %@", pass.identifier, last = error);
        }
        return last;
    };
    perform<void>(std::move(add), [done = std::move(done)](const Result<void>& added) {
        done(added ? AddStatus::added : AddStatus::failed);
    });
}

std::vector<WalletPass> PassLibrary::passes() const {
    std::vector<WalletPass> found;
    for (const std::string& name : entryNames()) {
        auto data = readRegularFile(folder / name, WalletPass::sizeMax);
        if (auto pass = data ? WalletPass::fromData(*std::move(data)) : data.error())
            found.push_back(*std::move(pass));
        else
            passes_log.error("Pass %@ is left out: %@", name, pass.error());
    }
    return found;
}
