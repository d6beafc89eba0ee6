#pragma once

#include "vuvidir/Logs.h"

// Every line of the contact hash store goes to the log of beaming, behind the same word.
void hashing_log(int level, std::string_view format, const auto&... arguments) {
    logPrint(flicket_log, level, "Hashing: " + std::string(format), arguments...);
}

void hashing_log(std::string_view format, const auto&... arguments) {
    hashing_log(logLevel::notice, format, arguments...);
}
