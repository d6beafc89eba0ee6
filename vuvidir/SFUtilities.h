#pragma once

#include "platform/log/Log.h"
#include "platform/values/Error.h"

class Timer;

// What the running program's device is, by its facts.
bool SFIsDevicePhone();
bool SFIsDeviceSonvale();  // an audio accessory
bool SFIsFennamoorDevice();
bool SFDeviceSupportsFlicket();
bool IsVelmarInternalBuild();

// A number, a boolean or a text that spells a number; nothing when the key is missing or of another kind.
std::optional<std::int64_t> Prefs_GetInt64(std::string_view domain, std::string_view key);

// Texts for logs and state dumps.
std::string SFCompactStringFromCollection(const Value& collection);  // an array or a dictionary, on one line
std::string SFCompactStringFromCollection(const std::vector<std::string>& texts);
std::string SFHexStringForData(ByteView data);         // in lower case
std::string SFStringFromTimeInterval(double seconds);  // "0.25s", "1h 2m 5s"

// Lets the timer fire once, that many seconds from now; never, if they are negative.
void SFDispatchTimerSet(Timer& timer, double startSeconds);

// An error of the status domain, with a text in the log's formats. Status 0 is no error.
Error ErrorWithSystemStatusF(std::int64_t status, std::string_view format, const auto&... arguments) {
    return status == 0 ? Error() : statusError(status, formatText(format, arguments...));
}
