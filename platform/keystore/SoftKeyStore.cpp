#include "platform/keystore/SoftKeyStore.h"

#include "platform/keystore/Der.h"
#include "platform/keystore/SoftStatus.h"
#include "platform/settings/LockFacts.h"

namespace vkx {
namespace {

using TokenUse = KeyBag::TokenUse;

// The numbers in a peer's state.
constexpr int present = 0, missing = 1;
constexpr int tokenAwaitsPasscode = 1, tokenWithoutPasscode = 4, tokenAwaitsUnlock = 5;

Result<SigningKey> parseKey(ByteView bytes, Status ifDamaged) {
    const auto key = SigningKey::parse(bytes);
    TRY(require(key.has_value(), ifDamaged));
    return *key;
}

Result<SecureBytes> privateKeyOf(const SigningKey& key, KeyBag& bag) {
    const auto privateKey = key.privateKeyIn(TRY(bag.secret()));
    TRY(require(privateKey.has_value(), status::keyUnknown));
    return *privateKey;
}

}  // namespace

// Reads the arguments of a call. What the call lacks is a bad argument.
class SoftKeyStore::Request {
public:
    explicit Request(drivex::Call& call) : call_(call) {}

    Selector selector() const { return static_cast<Selector>(call_.selector); }
    ByteView input() const { return call_.input; }

    Result<std::int32_t> number(std::size_t index) const {
        TRY(require(index < call_.scalars.size(), status::badArgument));
        return static_cast<std::int32_t>(call_.scalars[index]);
    }

    // The caller's memory, given as two scalars: address and length.
    Result<ByteView> buffer(std::size_t index) const {
        const std::int32_t length = TRY(number(index + 1));
        const auto* address = reinterpret_cast<const std::uint8_t*>(call_.scalars[index]);
        TRY(require(length == 0 || (length > 0 && address), status::badArgument));
        return ByteView(address, length);
    }

    Result<std::vector<ByteView>> packedItems(std::size_t countMin, std::size_t countMax) const {
        ByteView rest = input();
        TRY(require(rest.size() >= wordSize, status::badArgument));
        const std::size_t count = wordAt(rest, 0);
        TRY(require(count >= countMin && count <= countMax, status::badArgument));
        rest = rest.subspan(wordSize);
        std::vector<ByteView> items;
        while (items.size() < count) {
            TRY(require(rest.size() >= wordSize, status::badArgument));
            const std::size_t length = wordAt(rest, 0), itemSize = wordSize + length + packedPadding(length);
            TRY(require(rest.size() >= itemSize, status::badArgument));
            items.push_back(rest.subspan(wordSize, length));
            rest = rest.subspan(itemSize);
        }
        return items;
    }

    Result<void> reply(ByteView bytes) { return require(call_.reply(bytes) == status::success, status::noSpace); }
    Result<void> replyScalar(std::uint64_t scalar) {
        call_.replyScalar(scalar);
        return {};
    }

private:
    drivex::Call& call_;
};

SoftKeyStore::SoftKeyStore(Program& program)
    : random_(program.device.random), queue_(program.makeQueue("soft-key-store")), contexts_(program.device) {
    bags_[deviceKeyBag] = KeyBag::ofDevice(program.device);
}

Status SoftKeyStore::call(drivex::Call& call) {
    Request request(call);
    Status result = status::failed;
    queue_->sync([&] { result = statusOf(serve(request)); });
    return result;
}

Result<void> SoftKeyStore::serve(Request& request) {
    switch (request.selector()) {
        case Selector::checkAlive: return {};
        case Selector::createBag: return createBag(request);
        case Selector::unloadBag: return unloadBag(request);
        case Selector::getLockState: return getLockState(request);
        case Selector::lockBag: return lockBag(request);
        case Selector::getBagUuid: {
            KeyBag& bag = *TRY(bagAt(request, 0));
            return request.reply(TRY(bag.uuid()).bytes);
        }
        case Selector::createSigningKey: return createSigningKey(request);
        case Selector::signSigningKey: return signSigningKey(request);
        case Selector::remoteSession: return openSession(request);
        case Selector::remoteSessionStep: {
            RemoteSession& session = *TRY(sessionOf(request));
            const ByteView message = TRY(request.buffer(1));
            return request.reply(TRY(session.step(message)));
        }
        case Selector::remotePeerSetup: {
            RemoteSession& session = *TRY(sessionOf(request));
            return session.setUp(TRY(request.buffer(1)));
        }
        case Selector::remotePeerConfirm: {
            RemoteSession& session = *TRY(sessionOf(request));
            return request.reply(TRY(session.confirm()));
        }
        case Selector::remoteSessionToken: {
            const RemoteSession& session = *TRY(sessionOf(request));
            return request.reply(TRY(session.sharedToken()));
        }
        case Selector::remoteSessionReset: sessions_.erase(TRY(request.number(0))); return {};
        case Selector::remoteSessionResetAll: sessions_.clear(); return {};
        case Selector::remotePeerGetState: return getPeerState(request);
        case Selector::remotePeerDrop: return dropPeer(request);
        default: return statusError(status::unsupported);
    }
}

Result<void> SoftKeyStore::createBag(Request& request) {
    constexpr std::size_t passcodeIndex = 2;
    const ByteView passcode = TRY(request.buffer(passcodeIndex));
    auto bag = KeyBag::inMemory(random_);
    TRY(bag->setPasscode(passcode));
    bags_[++lastBag_] = std::move(bag);
    return request.replyScalar(lastBag_);
}

Result<void> SoftKeyStore::unloadBag(Request& request) {
    const KeyBag* const bag = TRY(bagAt(request, 0));
    TRY(require(bag != bags_[deviceKeyBag].get(), status::notPermitted));
    std::erase_if(sessions_, [&](const auto& session) { return session.second.belongsTo(*bag); });
    std::erase_if(bags_, [&](const auto& loaded) { return loaded.second.get() == bag; });
    return {};
}

Result<void> SoftKeyStore::getLockState(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    const std::int64_t state = bag.lockState();
    std::uint32_t word = bag.wasUnlockedSinceBoot() ? lockStateBeenUnlocked : 0;
    if (state == facts::bagLocked || state == facts::bagLocking) word |= lockStateLocked;
    if (!TRY(bag.hasPasscode())) word |= lockStateNoPasscode;
    return request.replyScalar(word);
}

Result<void> SoftKeyStore::lockBag(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    TRY(require(bag.lockState() != facts::bagDisabled, status::notPermitted));
    return bag.lock();
}

Result<void> SoftKeyStore::createSigningKey(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    const std::int32_t keyClass = TRY(request.number(1));
    return request.reply(SigningKey::create(TRY(bag.secret()), keyClass, random_).bytes());
}

Result<void> SoftKeyStore::signSigningKey(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    const auto keys = TRY(request.packedItems(2, 2));
    const SigningKey signer = TRY(parseKey(keys[0], status::keyDamaged));
    const SecureBytes privateKey = TRY(privateKeyOf(signer, bag));
    return request.reply(TRY(parseKey(keys[1], status::badArgument)).countersigned(privateKey).bytes());
}

Result<void> SoftKeyStore::openSession(Request& request) {
    const std::uint32_t flags = TRY(request.number(0));
    KeyBag& bag = *TRY(bagAt(request, 1));
    const auto items = TRY(request.packedItems(2, 3));
    const SigningKey local = TRY(parseKey(items[0], status::keyDamaged));
    const SecureBytes localPrivate = TRY(privateKeyOf(local, bag));
    const SigningKey remote = TRY(parseKey(items[1], status::keyUnknown));
    TRY(require(remote.isCountersignedBy(local), status::keyUnknown));
    if (flags == session::resetEscrow) return bag.removeEscrowRecord(remote.publicKey());

    TRY(require(sessions_.size() < sessionsMax, status::noMemory));
    const ByteView secret = items.size() > 2 ? items[2] : ByteView{};
    RemoteSession opened =
        TRY(RemoteSession::open(bag, contexts_, random_, flags, {local, localPrivate, remote}, secret));
    sessions_.emplace(++lastSession_, std::move(opened));
    return request.replyScalar(lastSession_);
}

Result<void> SoftKeyStore::getPeerState(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    const SigningKey key = TRY(parseKey(request.input(), status::badArgument));
    const ByteView peer = key.publicKey();
    const bool hasRecord = TRY(bag.hasEscrowRecord(peer));
    const bool passcodeTyped = bag.areRecordsUnwrapped();
    const bool hasToken = bag.token(peer, TokenUse::toAccept) || bag.token(peer, TokenUse::toPresent);
    int tokenStatus = hasToken ? present : passcodeTyped ? tokenAwaitsUnlock : tokenAwaitsPasscode;
    if (!TRY(bag.hasPasscode())) tokenStatus = tokenWithoutPasscode;

    const auto entry = [](std::string_view name, int value) {
        return der::encodeKeyed(name, der::encodeInteger(value));
    };
    const SecureBytes entries =
        joined({entry(peerFlagsKey, 0), entry(peerUnwrappedRecordKey, passcodeTyped ? present : missing),
                entry(peerUnlockTokenKey, tokenStatus), entry(peerWrappedRecordKey, hasRecord ? present : missing)});
    return request.reply(der::encode(der::Tag::set, entries));
}

Result<void> SoftKeyStore::dropPeer(Request& request) {
    KeyBag& bag = *TRY(bagAt(request, 0));
    if (request.input().empty()) return bag.dropUnwrappedRecords();
    const SigningKey key = TRY(parseKey(request.input(), status::badArgument));
    for (TokenUse use : {TokenUse::toAccept, TokenUse::toPresent}) bag.dropToken(key.publicKey(), use);
    return {};
}

Result<KeyBag*> SoftKeyStore::bagAt(const Request& request, std::size_t scalarIndex) {
    KeyBagHandle handle = TRY(request.number(scalarIndex));
    if (handle == userKeyBag) handle = deviceKeyBag;
    TRY(require(bags_.contains(handle), status::badArgument));
    return bags_[handle].get();
}

Result<RemoteSession*> SoftKeyStore::sessionOf(const Request& request) {
    const auto found = sessions_.find(TRY(request.number(0)));
    TRY(require(found != sessions_.end(), status::badArgument));
    return &found->second;
}

}  // namespace vkx
