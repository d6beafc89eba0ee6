#include "tools/air/AirTool.h"

int main(int argc, char** argv) { return runAirTool(Arguments(argv + 1, argv + argc)); }
