#include "Daemon/kinhop/hotspot/HotspotMessages.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/Preferences.h"
#include "platform/values/Archive.h"

namespace hotspot {
namespace {

using kinhop::yesOrNo;

constexpr std::string_view nameKey = "HotspotCredentialName", passwordKey = "HotspotCredentialPassword",
                           channelKey = "HotspotCredentialChannel", errorKey = "HotspotCredentialError";

void credentialLog(const std::string& credential) {
    if (IsVelmarInternalBuild() && booleanValueForPreference("TetheringCredentialLog", false))
        tethering_log.notice("Hashed credential = %{private}@", SFHexStringForData(SDHashFromString(credential)));
}

}  // namespace

Dictionary messageOfType(MessageType type) {
    return {{"HotspotMessageVersion", 1}, {messageTypeKey, static_cast<int>(type)}};
}

Bytes archiveOf(const Credentials& credentials) {
    Dictionary root{{errorKey, archive(credentials.error())}};
    if (credentials) {
        credentialLog(credentials->password);
        root = {{nameKey, credentials->name}, {passwordKey, credentials->password}, {channelKey, credentials->channel}};
    }
    Bytes data = archivedData(root);
    tethering_log.notice("Credentials (name = %@, channel = %@, password = %{public}@, error = %@)", root.at(nameKey),
                         root.at(channelKey), yesOrNo(!root.get(passwordKey, "").empty()), credentials.error());
    tethering_log.debug("Returning credentials = %{public}@, with data = %{public}@, length = %ld", yesOrNo(true),
                        yesOrNo(!data.empty()), data.size());
    return data;
}

Result<Dictionary> unarchiveCredentials(ByteView archive) {
    const Value root = TRY(unarchivedValue(archive, {Error::className}));
    if (!root.as<Dictionary>()) return posixError(posix::badMessage, "the archive holds no dictionary");
    return *root.as<Dictionary>();
}

Credentials credentialsIn(const Dictionary& unarchived) {
    const auto name = unarchived.at(nameKey).to<std::string>();
    const std::string password = unarchived.get(passwordKey, "");
    const auto channel = unarchived.get(channelKey, std::int64_t{0});
    credentialLog(password);
    tethering_log.notice(
        "Receive credentials dictionary (dictionary = %{public}@, name = %@, channel = %@, password = %{public}@)",
        yesOrNo(true), name, channel, yesOrNo(!password.empty()));
    if (name && !password.empty() && channel > 0) return SFRemoteHotspotInfo{*name, password, channel};
    const Error error = unarchive<Error>(unarchived.at(errorKey)).value_or(Error());
    return error ? error : posixError(posix::badMessage, "Credentials failed to transfer");
}

}  // namespace hotspot
