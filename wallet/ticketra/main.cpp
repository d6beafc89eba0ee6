#include "platform/launch/ProgramEntry.h"
#include "wallet/ticketra/TKQApplication.h"

int main(int argc, char** argv) { runProgram(argc, argv, walletMain); }
