#include "platform/kondu/LauncherLine.h"

#include "platform/queues/Program.h"

namespace kondu {

std::shared_ptr<LauncherLine> LauncherLine::current() {
    auto line = Program::current().find<LauncherLine>();
    if (!line) fatal(Program::current().name + " has no line to a launcher");
    return line;
}

}  // namespace kondu
