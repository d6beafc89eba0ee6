#include "Daemon/status/SmallUtilities.h"

#include <cmath>
#include <ctime>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

Error IntegerPacker::wrongLength() {
    return {std::string(PackError::domain), PackError::wrongPackLength, "wrongPackLength"};
}

Result<std::uint32_t> IntegerPacker::unpackUInt32(ByteCollection bytes) {
    if (bytes.size() != sizeof(std::uint32_t)) return wrongLength();
    return static_cast<std::uint32_t>(readLittleEndian(bytes));
}

bool OnceManager::firstTime(int line, const char* file) { return onceList_.emplace(file, line).second; }

std::optional<std::string> colonSeparatedHexPairs(std::string_view text) {
    if (!fromHex(text)) return {};
    std::vector<std::string> pairs;
    for (std::size_t at = 0; at < text.size(); at += 2) pairs.push_back(lowerAscii(text.substr(at, 2)));
    return join(pairs, ":");
}

std::string copyCurrentTime() {
    const long long millis = std::llround(Program::current().engine.wallTime().since1970 * 1000);
    const std::time_t seconds = millis / 1000;
    std::tm local{};
    localtime_r(&seconds, &local);
    return formatText("%02d:%02d:%02d.%03d", local.tm_hour, local.tm_min, local.tm_sec, millis % 1000);
}
