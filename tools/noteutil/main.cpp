#include <cstdio>

#include "tools/noteutil/NoteUtil.h"

int main(int argc, char** argv) {
    const Result<NoteCommand> command = NoteCommand::parse({argv + 1, argv + argc});
    if (!command) {
        std::fprintf(stderr, "noteutil: %s\n\n%s", command.error().text.c_str(), NoteCommand::usage);
        return 2;
    }
    runProgram(argc, argv, [command = *command] { command.run(); });
}
