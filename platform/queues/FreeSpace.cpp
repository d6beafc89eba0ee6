/*
 * Works out how many bytes a folder's volume can still take above the reserve, unless a test has
 * published a figure.
 */
#include "platform/queues/FreeSpace.h"

#include <algorithm>

#include "platform/queues/Program.h"

Result<std::int64_t> spaceAboveReserve(const Path& folder) {
    if (const Program* program = Program::currentOrNull())
        if (const auto trouble = program->find<DiskTrouble>()) return trouble->space;
    std::error_code problem;
    // The volume is asked about the nearest folder that exists, since a missing path has no space
    // to report.
    Path existing = folder;
    while (!exists(existing, problem) && existing.has_relative_path()) existing = existing.parent_path();
    const std::uintmax_t available = space(existing, problem).available;
    if (problem) return errnoError(problem.value(), folder.native());
    // Capped before the cast, so that a huge volume does not turn negative. With 5 MiB available
    // the answer is -15 MiB.
    return static_cast<std::int64_t>(std::min<std::uintmax_t>(available, INT64_MAX)) - freeSpaceReserve;
}
