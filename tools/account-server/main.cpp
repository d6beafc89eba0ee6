#include "tools/account-server/AccountServerTool.h"

int main(int argc, char** argv) { return runAccountServerTool(Arguments(argv + 1, argv + argc)); }
