/*
 * Connects a command to the messaging daemon and passes what arrives on to the derived class.
 * Until the first registration one timer tells the user about the wait and another ends the
 * program. Requests go out through ask, and the command finishes through one of the end methods.
 */
#include "tools/messages/ListenerCommand.h"

#include "platform/queues/Device.h"
#include "tools/cli/News.h"

namespace {
constexpr const char* toolIdentifier = "com.velmar.messages";
}

ListenerCommand::ListenerCommand(Capabilities capabilities)
    : daemon_(toolIdentifier + ("." + Device::current().random.uuid().text()),
              {.capabilities = capabilities, .bundleID = toolIdentifier}),
      hint_(Program::current().mainQueue, [] { printWaiting("the messaging daemon"); }),
      limit_(Program::current().mainQueue, [] { Terminal::current()->fail("the messaging daemon does not answer"); }) {
    // The handlers must be set before connect. They call virtual methods of a class that is still
    // under construction here, so they may run only later.
    daemon_.registered = [this](const Dictionary& information) {
        hint_.cancel();
        limit_.cancel();
        registered(information);
    };
    daemon_.heard = [this](const std::string& name, const Array& arguments) { heard(name, arguments); };
    daemon_.failed = [](const Error& error) {
        Terminal::current()->fail(error.domain == kondu::errorDomain ? "this device has no messaging daemon"
                                                                     : error.text);
    };
    hint_.arm(silenceMax);
    limit_.arm(daemonLimit);
    daemon_.connect();
}

void ListenerCommand::ask(std::string request, Array arguments, Task served) {
    daemon_.send(request, std::move(arguments), [request, served](const kondu::Answer& answer) {
        // After a lost connection registered comes again and repeats what is needed; failing here
        // would end the program before that.
        if (kondu::isFailure(answer.error, kondu::Failure::interrupted)) return;
        if (answer.error)
            return Terminal::current()->fail("the messaging daemon has not served " + request + " " +
                                             answer.error.text);
        if (served) served();
    });
}

void ListenerCommand::print(std::string_view line) { Terminal::current()->print(line); }

void ListenerCommand::end(int status) { Program::current().exit(status); }

void ListenerCommand::end(std::string_view lastLine, int status) { Terminal::current()->end(status, lastLine); }
