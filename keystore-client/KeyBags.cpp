#include "keystore-client/KeyBags.h"

using namespace vkx;

Status _create_bag(ByteView passcode, ByteView auth, std::uint32_t type, std::int32_t param, KeyBagHandle* handle) {
    return perform({.selector = Selector::createBag,
                    .scalars = {type, param, addressOf(passcode), passcode.size(), addressOf(auth), auth.size()},
                    .valid = handle != nullptr,
                    .scalar = storeIn(handle)});
}

Status vkx_create_bag(ByteView passcode, std::uint32_t type, KeyBagHandle* handle) {
    constexpr std::int32_t noParam = -1;
    return _create_bag(passcode, {}, type, noParam, handle);
}

Status vkx_unload_bag(KeyBagHandle keybag) { return perform({Selector::unloadBag, {keybag}}); }

Status vkx_lock_bag(KeyBagHandle keybag) { return perform({Selector::lockBag, {keybag}}); }

Status vkx_get_lock_state(KeyBagHandle keybag, std::uint32_t* state) {
    return perform(
        {.selector = Selector::getLockState, .scalars = {keybag}, .valid = state != nullptr, .scalar = storeIn(state)});
}

Status vkx_get_bag_uuid(KeyBagHandle keybag, Uuid* uuid) {
    Uuid reply;
    const Status result = perform(
        {.selector = Selector::getBagUuid, .scalars = {keybag}, .valid = uuid != nullptr, .replyBuffer = reply.bytes});
    if (result == status::success) *uuid = reply;
    return result;
}
