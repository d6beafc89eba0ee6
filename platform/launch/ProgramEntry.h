#pragma once

#include <functional>

#include "platform/values/Files.h"

class MainLoop;

using Arguments = std::vector<std::string>;  // without the program's own name

// Where a program begins: `void start()` or `void start(const Arguments&)`. It is the first task of the main queue,
// sets the program up and returns; the program then lives until Program::exit. Keep what it makes in the Program
// (shared, publish). Log, LauncherLine and Signals are there already.
class StartFunction {
public:
    StartFunction() = default;
    template <class Function>
    requires std::invocable<Function&> || std::invocable<Function&, const Arguments&> StartFunction(Function function)
        : function_([function = std::move(function)]([[maybe_unused]] const Arguments& arguments) mutable {
              if constexpr (std::invocable<Function&>)
                  function();
              else
                  function(arguments);
          }) {}

    void run(const Arguments& arguments) const {
        if (function_) function_(arguments);
    }

private:
    std::function<void(const Arguments&)> function_;
};

// The whole of a main(): `int main(int argc, char** argv) { runProgram(argc, argv, startConveyd); }`.
// The program joins the device that QUOLM_DEVICE names, else the user's own, and ends with status 1 when that is not
// running. With `findDevice` it joins the folder which that answers: see startedDevice() in platform/devices.
[[noreturn]] void runProgram(int argc, char** argv, StartFunction start,
                             const std::function<Result<Path>()>& findDevice = {});

// The same for a program whose first thread belongs to a toolkit. The host never returns: its event loop watches
// `descriptor()` and calls `runDue()`, and so the main queue runs on that thread.
using MainLoopHost = std::function<void(MainLoop& loop)>;
[[noreturn]] void runHostedProgram(int argc, char** argv, StartFunction start, const MainLoopHost& host);
