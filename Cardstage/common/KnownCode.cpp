#include "Cardstage/common/KnownCode.h"

#include "platform/queues/Program.h"

SecureBytes takeSecret(Dictionary& userInfo, std::string_view key) {
    if (!userInfo.find<std::string>(key)) return {};
    std::string& text = *userInfo[key].as<std::string>();
    SecureBytes secret = secureCopy(asBytes(text));
    wipe(text.data(), text.size());
    userInfo.erase(key);
    return secret;
}

KnownCode::KnownCode(std::string_view code, std::function<void(std::string)> tryCode)
    : code_(secureCopy(asBytes(code))), throttle_(Program::current().mainQueue, [this, tryCode = std::move(tryCode)] {
          tryCode(std::string(asText(std::exchange(code_, SecureBytes()))));
      }) {}

bool KnownCode::answer(std::int32_t throttleSeconds) {
    if (std::exchange(used_, true)) return false;
    throttle_.arm(std::chrono::seconds(std::max(throttleSeconds, 0)));
    return true;
}
