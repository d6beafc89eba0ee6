#pragma once

#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Time.h"

// The pieces of runProgram(), for the few programs that can do without a launcher.
namespace launch {

// Makes this process a program of the device in that folder, as yet without a line: signals blocked, engine, log.
// `begin` is the first task of the main queue. Program::exit ends the process.
[[noreturn]] void runProcess(std::string name, Path folder, Task begin, const MainLoopHost& host = {});

// Asks the launcher to adopt the running program, and publishes its line.
Result<void> joinDevice();

// Prints "name: text" to standard error and ends the process with status 1.
[[noreturn]] void failProcess(std::string_view name, const Error& error);

}  // namespace launch
