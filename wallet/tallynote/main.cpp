/*
 * Runs the notification extension as a program, with startTallynote as its start function.
 */
#include "platform/launch/ProgramEntry.h"
#include "wallet/tallynote/Tallynote.h"

int main(int argc, char** argv) { runProgram(argc, argv, startTallynote); }
