#include "tools/noteutil/NoteUtil.h"

int main(int argc, char** argv) { return cli::runTool(argc, argv, parseNoteutilCommandLine); }
