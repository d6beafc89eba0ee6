/*
 * Hands the command line, without the program's name, to runDeviceTool.
 */
#include "tools/device/DeviceTool.h"

int main(int argc, char** argv) { return runDeviceTool(Arguments(argv + 1, argv + argc)); }
