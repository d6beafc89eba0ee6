/*
 * Gives the command line to runProgram, with startSpecimen as the entry.
 */
#include "tests/specimen/Specimen.h"

int main(int argc, char** argv) { runProgram(argc, argv, startSpecimen); }
