#pragma once

#include "platform/chatterbase/IMDaemonConnection.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"

// A command at work: a listener of the daemon under a name of its own, until it ends the program. Lives on the main
// queue.
class ListenerCommand {
public:
    // The first task of the program that runs such a command.
    template <class Command>
    static Task starting(auto... arguments) {
        return [=] { Program::current().publish<ListenerCommand>(std::make_shared<Command>(arguments...)); };
    }

    virtual ~ListenerCommand() = default;

protected:
    explicit ListenerCommand(Capabilities capabilities);

    // Again when the daemon was lost and is back: the command then asks once more for what it lacks.
    virtual void registered(const Dictionary& information) = 0;
    virtual void heard(const std::string& /*name*/, const Array& /*arguments*/) {}

    // `served` does not come when the daemon is lost. A refusal ends the program.
    void ask(std::string request, Array arguments, Task served = {});

    static void print(std::string_view line);
    static void end(int status = EXIT_SUCCESS);
    static void end(std::string_view lastLine, int status);

    IMDaemonConnection daemon_;

private:
    Timer hint_, limit_;  // until the daemon has first answered
};
