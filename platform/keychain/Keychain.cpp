/*
 * Stores certificates, private keys and tokens as property lists, in files named by the hex digits
 * of a 16-byte reference. The adds draw a random reference, while a token's is derived from
 * account and service, so nobody has to remember it. All are stored by write, which seals keys and
 * tokens, and come back through read, which checks the kind before it unseals. Kind, account and
 * label stay readable in the file, so find can filter without the key.
 */
#include "platform/keychain/Keychain.h"

#include "platform/crypto/Ciphers.h"
#include "platform/crypto/Digest.h"
#include "platform/values/PropertyList.h"

namespace {

constexpr std::size_t referenceSize = 16, saltSize = 16, itemSizeMax = 1 << 20;

// These names are written into the files, so changing one would hide the items already stored
// under it.
std::string_view nameOf(Keychain::Kind kind) {
    using enum Keychain::Kind;
    return kind == certificate ? "certificate" : kind == privateKey ? "private key" : "token";
}

Keychain::Reference tokenReference(std::string_view account, std::string_view service) {
    // Each part is hashed by itself first, so that "ab" with "c" and "a" with "bc" do not run
    // together into the same bytes. The digest's 32 bytes are then cut to 16.
    Bytes digest = sha256(joined({sha256(account), sha256(service)}));
    digest.resize(referenceSize);
    return digest;
}

// New at each write, and bound to the item's place, so that no item can pass for another.
SecureBytes itemKey(ByteView deviceKey, const Keychain::Reference& reference, ByteView salt) {
    // The reference has a fixed length, so the joined bytes can be split in one way only.
    return ciphers::deriveKey(deviceKey, "keychain item", joined({reference, salt}));
}

}  // namespace

Result<Keychain::Reference> Keychain::addCertificate(std::string_view account, std::string_view label,
                                                     const Certificate& added) const {
    const Reference reference = device_.random.bytes(referenceSize);
    TRY(write(reference, Kind::certificate, account, label, added.der()));
    return reference;
}

Result<Keychain::Reference> Keychain::addPrivateKey(std::string_view account, const PrivateKey& added) const {
    const Reference reference = device_.random.bytes(referenceSize);
    Bytes der = added.der();
    // Held back from TRY until the plain key is wiped, so that a failed write does not leave it in
    // memory.
    const Result<void> written = write(reference, Kind::privateKey, account, {}, der);
    wipe(der.data(), der.size());
    TRY(written);
    return reference;
}

Result<Certificate> Keychain::certificate(const Reference& reference) const {
    return Certificate::fromDer(TRY(read(reference, Kind::certificate)));
}

Result<PrivateKey> Keychain::privateKey(const Reference& reference) const {
    return PrivateKey::fromDer(TRY(read(reference, Kind::privateKey)));
}

Result<void> Keychain::remove(const Reference& reference) const {
    std::error_code problem;
    // A reference of another size names no item and counts as gone already; an empty one would
    // name the folder itself. A missing file does not set problem.
    if (reference.size() == referenceSize) std::filesystem::remove(fileOf(reference), problem);
    return problem ? errnoError(problem.value(), "keychain") : Error();
}

Result<void> Keychain::setToken(std::string_view account, std::string_view service, std::string_view token) const {
    // The same account and service give the same reference, so a new token replaces the old file.
    // The service is kept as the label.
    return write(tokenReference(account, service), Kind::token, account, service, asBytes(token));
}

Result<std::string> Keychain::token(std::string_view account, std::string_view service) const {
    return std::string(asText(TRY(read(tokenReference(account, service), Kind::token))));
}

Result<void> Keychain::removeToken(std::string_view account, std::string_view service) const {
    return remove(tokenReference(account, service));
}

Result<std::vector<Keychain::Reference>> Keychain::find(Kind kind, const std::optional<std::string>& account) const {
    std::vector<Reference> found;
    std::error_code problem;
    for (std::filesystem::directory_iterator file(folder(), problem); file != end(file); file.increment(problem)) {
        // Files whose names are not 32 hex digits are not items and are passed over.
        const Reference reference = fromHex(file->path().filename().native()).value_or(Bytes());
        if (reference.size() != referenceSize) continue;
        const Result<Bytes> content = readFile(file->path(), itemSizeMax);
        // An item removed since the folder was listed is no failure. It reads as an empty
        // dictionary, whose kind "" matches no name, and so does a file that is not a readable
        // property list.
        if (!content && !content.error().is(posix::domain, posix::noSuchFile)) return content.error();
        const Dictionary item = plist::readDictionary(content.valueOr({})).valueOr({});
        if (item.get("kind", "") == nameOf(kind) && (!account || item.get("account", "") == account))
            found.push_back(reference);
    }
    // Without a folder nothing has been stored yet, which gives an empty result.
    if (problem && problem != std::errc::no_such_file_or_directory) return errnoError(problem.value(), "keychain");
    return found;
}

Result<void> Keychain::removeAll(Kind kind, const std::optional<std::string>& account) const {
    const std::vector<Reference> references = TRY(find(kind, account));
    // The first failure ends this, with the items before it already gone.
    for (const Reference& reference : references) TRY(remove(reference));
    return {};
}

Result<void> Keychain::write(const Reference& reference, Kind kind, std::string_view account, std::string_view label,
                             ByteView content) const {
    Dictionary item{{"kind", nameOf(kind)}, {"account", account}, {"label", label}};
    // A certificate is public, so it is stored as it is and needs no sealing key.
    if (kind == Kind::certificate) {
        item["content"] = Bytes(content.begin(), content.end());
    } else {
        // With a fresh salt no key is used for two contents, even when a token is replaced under
        // the same reference.
        const Bytes salt = device_.random.bytes(saltSize);
        const SecureBytes sealed = ciphers::sealOnce(itemKey(TRY(key_->forSealing()), reference, salt), content);
        item["salt"] = salt;
        item["content"] = Bytes(sealed.begin(), sealed.end());
    }
    TRY(makeFolders(folder()));
    return replaceFile(fileOf(reference), TRY(plist::write(item)));
}

Result<Dictionary> Keychain::readItem(const Reference& reference) const {
    if (reference.size() != referenceSize) return posixError(posix::noSuchFile);
    return plist::readDictionary(TRY(readFile(fileOf(reference), itemSizeMax)));
}

Result<SecureBytes> Keychain::read(const Reference& reference, Kind kind) const {
    const Dictionary item = TRY(readItem(reference));
    // A reference to an item of another kind finds nothing, so a private key cannot be read as a
    // token.
    if (item.get("kind", "") != nameOf(kind)) return posixError(posix::noSuchFile);
    const Bytes content = item.get("content", Bytes());
    if (kind == Kind::certificate) return secureCopy(content);

    auto clear = ciphers::unseal(itemKey(TRY(key_->forUnsealing()), reference, item.get("salt", Bytes())), content);
    if (!clear) return posixError(posix::illegalSequence, "the keychain item is damaged");
    return std::move(*clear);
}
