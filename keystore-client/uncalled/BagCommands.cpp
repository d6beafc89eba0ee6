#include "keystore-client/uncalled/BagCommands.h"

#include "keystore-client/PackedInput.h"

using namespace vkx;

namespace {

constexpr std::uint32_t syncFlag = 1 << 27;
constexpr std::uint32_t escrowBagType = 2, syncBagType = escrowBagType | syncFlag;
constexpr std::uint8_t noSecureElement = 255;
constexpr std::size_t savedBagCapacity = 32768, volumeCookieCapacity = 34;

}  // namespace

Status vkx_create_escrow_bag(ByteView passcode, std::int32_t param, KeyBagHandle* handle) {
    return _create_bag(passcode, {}, escrowBagType, param, handle);
}

Status vkx_create_escrow_bag_with_auth(ByteView auth, ByteView passcode, std::int32_t param, KeyBagHandle* handle) {
    return _create_bag(passcode, auth, escrowBagType, param, handle);
}

Status vkx_create_sync_bag(ByteView passcode, std::int32_t param, KeyBagHandle* handle) {
    return _create_bag(passcode, {}, syncBagType, param, handle);
}

Status vkx_create_sync_bag_with_auth(ByteView auth, ByteView passcode, std::int32_t param, KeyBagHandle* handle) {
    return _create_bag(passcode, auth, syncBagType, param, handle);
}

Status vkx_invalidate_sync_bags() { return perform({Selector::invalidateSyncBags}); }

Status vkx_unlock_with_sync_bag(ByteView syncBag, ByteView passcode, KeyBagHandle keybag) {
    return perform({.selector = Selector::unlockWithSyncBag,
                    .scalars = {keybag, addressOf(passcode), passcode.size()},
                    .input = syncBag,
                    .valid = given(syncBag)});
}

Status vkx_load_bag(ByteView bag, KeyBagHandle* handle) {
    return perform(
        {.selector = Selector::loadBag, .input = bag, .valid = given(bag) && handle, .scalar = storeIn(handle)});
}

Status vkx_invalidate_bag(ByteView bag) {
    return perform({.selector = Selector::invalidateBag, .input = bag, .valid = given(bag)});
}

Status vkx_unload_session_bags(KeyBagHandle keybag) { return perform({Selector::unloadSessionBags, {keybag}}); }

Status vkx_save_bag(KeyBagHandle keybag, SecureBytes* bag) {
    return perform({.selector = Selector::saveBag,
                    .scalars = {keybag},
                    .valid = bag != nullptr,
                    .replyCapacity = savedBagCapacity,
                    .reply = copyTo(bag)});
}

Status vkx_unlock_bag(KeyBagHandle keybag, ByteView passcode) {
    return perform({Selector::unlockBag, {keybag, addressOf(passcode), passcode.size()}});
}

Status vkx_change_secret_se(KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode, ByteView seDataA,
                            ByteView seDataB, std::uint8_t seByte, std::uint32_t option, std::uint32_t* value) {
    return perform(
        {.selector = Selector::changeSecret,
         .scalars = {keybag, option, seByte, addressOf(oldPasscode), oldPasscode.size(), addressOf(newPasscode),
                     newPasscode.size(), addressOf(seDataA), seDataA.size(), addressOf(seDataB), seDataB.size()},
         .scalar = storeIn(value)});
}

Status vkx_change_secret(KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode, std::uint32_t option,
                         std::uint32_t* value) {
    return vkx_change_secret_se(keybag, oldPasscode, newPasscode, {}, {}, noSecureElement, option, value);
}

Status vkx_wrap_key(ByteView key, std::int32_t keyClass, KeyBagHandle keybag, MutableByteView wrapped,
                    std::size_t* wrappedLength, std::int32_t* usedClass) {
    return perform({.selector = Selector::wrapKey,
                    .scalars = {keybag, keyClass},
                    .input = key,
                    .valid = given(key) && given(wrapped) && wrappedLength,
                    .scalar = storeIn(usedClass),
                    .replyCapacity = wrapped.size(),
                    .reply = copyTo(wrapped, wrappedLength)});
}

Status vkx_unwrap_key(ByteView wrapped, std::int32_t keyClass, KeyBagHandle keybag, MutableByteView key,
                      std::size_t* keyLength) {
    return perform({.selector = Selector::unwrapKey,
                    .scalars = {keybag, keyClass},
                    .input = wrapped,
                    .valid = given(wrapped) && given(key) && keyLength,
                    .replyCapacity = key.size(),
                    .reply = copyTo(key, keyLength)});
}

Status vkx_get_system(KeyBagHandle keybag, KeyBagHandle* system) {
    Operation operation{.selector = Selector::getSystem, .valid = system != nullptr, .scalar = storeIn(system)};
    if (keybag != deviceKeyBag) operation.scalars = {keybag};
    return perform(operation);
}

Status vkx_set_system_with_passcode(KeyBagHandle keybag, KeyBagHandle system, ByteView passcode) {
    return perform({Selector::setSystem, {keybag, system, addressOf(passcode), passcode.size()}});
}

Status vkx_set_system(KeyBagHandle keybag, KeyBagHandle system) {
    return vkx_set_system_with_passcode(keybag, system, {});
}

Status vkx_set_keybag_for_volume_with_cookie(KeyBagHandle keybag, const Uuid* volume, std::uint32_t flags,
                                             ByteView cookie) {
    const ByteView volumeBytes = volume ? ByteView(volume->bytes) : ByteView{};
    return perform({Selector::setKeyBagForVolume, {keybag, flags}, vkx_pack_data({volumeBytes, cookie})});
}

Status vkx_set_keybag_for_volume(KeyBagHandle keybag, const Uuid* volume, std::uint32_t flags) {
    return vkx_set_keybag_for_volume_with_cookie(keybag, volume, flags, {});
}

Status vkx_copy_volume_cookie(KeyBagHandle keybag, SecureBytes* cookie) {
    return perform({.selector = Selector::copyVolumeCookie,
                    .scalars = {keybag},
                    .valid = cookie != nullptr,
                    .replyCapacity = volumeCookieCapacity,
                    .reply = copyTo(cookie)});
}
