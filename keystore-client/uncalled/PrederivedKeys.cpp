#include "keystore-client/uncalled/PrederivedKeys.h"

#include "keystore-client/uncalled/BagCommands.h"
#include "keystore-client/uncalled/Configuration.h"
#include "platform/crypto/Ciphers.h"
#include "platform/queues/Device.h"

using namespace vkx;

namespace {

constexpr std::size_t saltSize = 20, passcodeSizeMax = 0x7ffffffe;
constexpr std::uint32_t slowIterations = 10'000'000, fastIterations = 1000;

bool isKnownType(std::uint32_t type) { return type == vkx_prederived_type_slow || type == vkx_prederived_type_fast; }

bool isContext(const vkx_prederived* context) { return context && context->magic == vkx_prederived::validMagic; }

vkx_prederived_ref _vkx_prederived_create_ctx(std::uint32_t type) {
    if (!isKnownType(type)) return nullptr;
    return std::make_unique<vkx_prederived>(
        vkx_prederived{.iterations = type == vkx_prederived_type_fast ? fastIterations : slowIterations,
                       .salt = Device::current().random.bytes(saltSize),
                       .type = type});
}

std::optional<SecureBytes> _vkx_prederive_passcode(const vkx_prederived* context, ByteView passcode) {
    if (!isContext(context) || !isKnownType(context->type) || passcode.size() > passcodeSizeMax) return {};
    std::optional<SecureBytes> key;
    Device::current().engine.blocking([&] { key = ciphers::stretch(passcode, context->salt, context->iterations); });
    return key;
}

Status _set_prederived_configuration(KeyBagHandle keybag, ByteView passcode, ByteView derivedKey,
                                     const vkx_prederived& context) {
    EncodeList list;
    encode_list_add_data(list, der_key_config_prederived_salt, context.salt);
    encode_list_add_data(list, der_key_config_prederived_passcode, derivedKey);
    encode_list_add_number(list, der_key_config_prederived_iterations, context.iterations);
    encode_list_add_number(list, der_key_config_prederived_type, context.type);
    if (!passcode.empty()) encode_list_add_data(list, der_key_passcode, passcode);
    return sendConfiguration(keybag, list);
}

// Stores a key derived from the new passcode under a new salt. The bag must accept `currentSecret`.
int install(KeyBagHandle keybag, ByteView currentSecret, ByteView newPasscode, std::uint32_t type,
            vkx_prederived_ref* out) {
    vkx_prederived_ref context = _vkx_prederived_create_ctx(type);
    const auto key = _vkx_prederive_passcode(context.get(), newPasscode);
    if (!key || _set_prederived_configuration(keybag, currentSecret, *key, *context) != status::success) return -1;
    if (out) *out = std::move(context);
    return 0;
}

}  // namespace

int vkx_prederived_create(KeyBagHandle keybag, ByteView passcode, std::uint32_t type, vkx_prederived_ref* context) {
    return install(keybag, passcode, passcode, type, context);
}

bool vkx_prederived_is_enabled(KeyBagHandle keybag, vkx_prederived_ref* context) {
    const auto decode = [context](ByteView reply) {
        const FindParams found = der_dict_find_params(
            reply,
            {der_key_config_prederived_salt, der_key_config_prederived_iterations, der_key_config_prederived_type});
        const ByteView salt = found.data(der_key_config_prederived_salt).value_or(ByteView{});
        if (salt.empty()) return status::notFound;
        *context = std::make_unique<vkx_prederived>(
            vkx_prederived{.iterations = static_cast<std::uint32_t>(found.number(der_key_config_prederived_iterations)),
                           .salt = {salt.begin(), salt.end()},
                           .type = static_cast<std::uint32_t>(found.number(der_key_config_prederived_type))});
        return status::success;
    };
    return context && perform(configurationQuery(keybag, decode)) == status::success;
}

Status vkx_prederived_unlock_keybag(KeyBagHandle keybag, ByteView passcode, const vkx_prederived* context) {
    const auto key = _vkx_prederive_passcode(context, passcode);
    return key ? vkx_unlock_bag(keybag, *key) : -1;
}

int vkx_prederived_change_secret(KeyBagHandle keybag, ByteView oldPasscode, ByteView newPasscode,
                                 vkx_prederived_ref* context) {
    const auto oldKey = _vkx_prederive_passcode(context ? context->get() : nullptr, oldPasscode);
    return oldKey ? install(keybag, *oldKey, newPasscode, (*context)->type, context) : -1;
}
