/*
 * Works out the range of seeds from the environment, where SEEDS overrides the count that
 * LONG_TESTS multiplies by ten.
 */
#include "platform/testing/Seeds.h"

#include <cstdlib>

#include "platform/values/Check.h"
#include "platform/values/Text.h"

Seeds::Seeds(std::uint64_t usualCount) : last(std::getenv("LONG_TESTS") ? 10 * usualCount : usualCount) {
    const char* setting = std::getenv("SEEDS");
    if (!setting) return;
    const std::vector<std::string> bounds = split(setting, '-');
    // A single number is both front and back: 4711 plays just that seed.
    const auto from = parseNumber<std::uint64_t>(bounds.front()), to = parseNumber<std::uint64_t>(bounds.back());
    if (!from || !to) fatal("SEEDS is neither a number nor FIRST-LAST");
    first = *from;
    last = *to;
    enoughForAllEnds = first == 1 && last >= usualCount;
}
