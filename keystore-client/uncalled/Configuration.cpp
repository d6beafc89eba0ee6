#include "keystore-client/uncalled/Configuration.h"

#include "keystore-client/Connection.h"

using namespace vkx;

namespace {

constexpr std::size_t configurationCapacity = 32768;

enum class Kind { number, data };
enum class Access { both, setOnly, getOnly };

struct Setting {
    std::string_view name;
    Kind kind;
    DerKey key;
    Access access;
};
constexpr Setting settings[] = {
    {"GracePeriod", Kind::number, der_key_config_graceperiod, Access::both},
    {"BackOffDelay", Kind::number, der_key_config_backoff_delay, Access::both},
    {"MaxUnlockAttempts", Kind::number, der_key_config_max_unlock_attempts, Access::both},
    {"EscrowPasscodePeriod", Kind::number, der_key_config_escrow_passcode_period, Access::both},
    {"EscrowTokenPeriod", Kind::number, der_key_config_escrow_token_period, Access::both},
    {"ConfigFlags", Kind::number, der_key_config_flags, Access::getOnly},
    {"UserUUID", Kind::data, der_key_config_user_uuid, Access::both},
    {"GroupUUID", Kind::data, der_key_config_group_uuid, Access::getOnly},
    {"BindKEKToKB", Kind::data, der_key_config_bind_kek, Access::setOnly},
    {"RecoveryIterations", Kind::number, der_key_config_recovery_iterations, Access::getOnly},
    {"RecoveryFlags", Kind::number, der_key_config_recovery_flags, Access::getOnly},
    {"RecoveryTargetIterations", Kind::number, der_key_config_recovery_target_iterations, Access::getOnly},
};

std::optional<std::int64_t> exactNumber(const Value& value) {
    const auto number = value.to<std::int64_t>();
    const double* real = value.as<double>();
    if (!number || value.as<bool>() || (real && *real != static_cast<double>(*number))) return {};
    return number;
}

// False when the value is of another kind.
bool _copy_typed_key(const Dictionary& configuration, const Setting& setting, EncodeList& list) {
    if (!configuration.contains(setting.name)) return true;
    if (setting.kind == Kind::data) {
        const Bytes* data = configuration.find<Bytes>(setting.name);
        return data && encode_list_add_data(list, setting.key, *data) == 0;
    }
    const auto number = exactNumber(configuration.at(setting.name));
    return number && encode_list_add_number(list, setting.key, *number) == 0;
}

void _set_typed_key(Dictionary& configuration, const Setting& setting, const FindParams& found) {
    const ByteView value = found.value(setting.key).value_or(ByteView{});
    const auto element = der::read(setting.kind == Kind::data ? der::Tag::octetString : der::Tag::integer, value);
    if (!element) return;
    configuration[setting.name] = setting.kind == Kind::data
                                      ? Value(Bytes(element->content.begin(), element->content.end()))
                                      : Value(der_get_number(value));
}

Dictionary decodeConfiguration(ByteView reply) {
    std::vector<DerKey> readable;
    for (const Setting& setting : settings) {
        if (setting.access != Access::setOnly) readable.push_back(setting.key);
    }
    const FindParams found = der_dict_find_params(reply, readable);
    Dictionary configuration;
    for (const Setting& setting : settings) _set_typed_key(configuration, setting, found);
    return configuration;
}

}  // namespace

Status vkx::sendConfiguration(KeyBagHandle keybag, const EncodeList& entries) {
    SecureBytes encoded;
    const bool isEncoded = encode_list_dict(entries, &encoded) == 0;
    return perform({.selector = Selector::setConfiguration,
                    .scalars = {keybag, addressOf(encoded), encoded.size()},
                    .valid = isEncoded});
}

Operation vkx::configurationQuery(KeyBagHandle keybag, ReplyReader reader) {
    return {.selector = Selector::getConfiguration,
            .scalars = {keybag},
            .replyCapacity = configurationCapacity,
            .reply = std::move(reader)};
}

Status vkx_set_configuration(KeyBagHandle keybag, ByteView passcode, const Dictionary& configuration) {
    if (!get_vkx_client_connection()) return status::failed;
    EncodeList list;
    for (const Setting& setting : settings) {
        if (setting.access == Access::getOnly) continue;
        if (!_copy_typed_key(configuration, setting, list)) return status::badArgument;
    }
    if (encode_list_is_empty(list)) return status::badArgument;
    if (given(passcode)) encode_list_add_data(list, der_key_passcode, passcode);
    return sendConfiguration(keybag, list);
}

Status vkx_get_configuration(KeyBagHandle keybag, Dictionary* configuration) {
    Operation query = configurationQuery(keybag, [configuration](ByteView reply) {
        if (!reply.empty() && !der_dict_is_well_formed(reply)) return status::ioError;
        *configuration = decodeConfiguration(reply);
        return status::success;
    });
    query.valid = configuration != nullptr;
    return perform(query);
}
