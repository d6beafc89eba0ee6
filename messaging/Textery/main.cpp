/*
 * Runs the messages app by passing startTextery to the program runner.
 */
#include "messaging/Textery/Textery.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, startTextery); }
