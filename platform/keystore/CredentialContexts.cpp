#include "platform/keystore/CredentialContexts.h"

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/keystore/CredentialManagerInterface.h"
#include "platform/queues/Device.h"

namespace {

// The file maps a context's name to a dictionary: its serial number, and a flag for each type that it holds.
constexpr std::string_view serialKey = "Serial";

std::string nameOf(ByteView handle) { return toHex(sha256(handle)); }

std::string credentialKey(std::uint32_t type) { return "Credential-" + std::to_string(type); }

std::int64_t serialOf(const Entry& context) {
    const auto* fields = context.value.as<Dictionary>();
    return fields ? fields->get(serialKey, std::int64_t{0}) : 0;
}

}  // namespace

CredentialContexts::CredentialContexts(Device& device)
    : random_(device.random), file_(device.runFolder() / "credential-contexts.plist", WhenDamaged::startAfresh) {}

Result<Bytes> CredentialContexts::create() const {
    Bytes handle = random_.bytes(sizeof(VCMHandle));
    TRY(file_.update([&](Dictionary& contexts) {
        const auto [oldest, newest] = std::ranges::minmax_element(contexts, {}, serialOf);
        const std::int64_t serial = contexts.empty() ? 0 : serialOf(*newest) + 1;
        if (contexts.size() >= countMax) contexts.erase(std::string(oldest->key));
        contexts[nameOf(handle)] = Dictionary{{serialKey, serial}};
    }));
    return handle;
}

Result<void> CredentialContexts::destroy(ByteView handle) const { return file_.set(nameOf(handle), {}); }

bool CredentialContexts::exists(ByteView handle) const { return file_.read().contains(nameOf(handle)); }

Result<void> CredentialContexts::addCredential(ByteView handle, std::uint32_t type) const {
    bool found = false;
    TRY(file_.update([&](Dictionary& contexts) {
        const std::string name = nameOf(handle);
        found = contexts.find<Dictionary>(name) != nullptr;
        if (found) (*contexts[name].as<Dictionary>())[credentialKey(type)] = true;
    }));
    return found ? Error{} : posixError(posix::noSuchFile, "the context is gone");
}

bool CredentialContexts::holdsCredential(ByteView handle, std::uint32_t type) const {
    return file_.read().get(nameOf(handle), Dictionary{}).get(credentialKey(type), false);
}
