/*
 * Formats the code and four numbers into one line; code 0x1f shows as 0x001f.
 */
#include "platform/log/TracePoint.h"

#include "platform/log/Log.h"

void tracePoint(std::uint32_t code, std::uint64_t first, std::uint64_t second, std::uint64_t third,
                std::uint64_t fourth) {
    Log{"trace"}.debug("Trace point 0x%04x: %llu %llu %llu %llu", code, first, second, third, fourth);
}
