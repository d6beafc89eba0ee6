#pragma once

#include <cstdint>

// Which seeds a seeded world plays: 1 to its usual count, ten times as many under ./test --long, or those that the
// setting SEEDS names (4711, or 1-50000).
struct Seeds {
    explicit Seeds(std::uint64_t usualCount);

    std::uint64_t first = 1, last;
    bool enoughForAllEnds = true;  // the usual ones are among them, which reach each end
};
