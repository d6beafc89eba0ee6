/*
 * Finds the line published in a Program and treats its absence as fatal, so callers use the answer
 * without testing it.
 */
#include "platform/kondu/LauncherLine.h"

#include "platform/queues/Program.h"

namespace kondu {

std::shared_ptr<LauncherLine> LauncherLine::current() { return of(Program::current()); }

std::shared_ptr<LauncherLine> LauncherLine::of(Program& program) {
    auto line = program.find<LauncherLine>();
    if (!line) fatal(program.name + " has no line to a launcher");
    return line;
}

}  // namespace kondu
