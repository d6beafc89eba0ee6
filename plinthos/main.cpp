/*
 * Starts the program with the options of this computer.
 */
#include "platform/launch/ProgramEntry.h"
#include "plinthos/Plinthos.h"

int main(int argc, char** argv) {
    runProgram(argc, argv, [] { startPlinthos(optionsOfThisComputer()); });
}
