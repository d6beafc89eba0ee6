#pragma once

#include "platform/launch/Launcher.h"

namespace launch {

// Gives programs that a person has started the rights of their manifest: by the kernel's word on which file a process
// runs, asked again for each message. Lives on the launcher's queue.
class Adoption {
public:
    explicit Adoption(Launcher& launcher) : launcher_(launcher) {}

    // The process is about to become the program of this manifest. It matters where several name the same file.
    Result<const Manifest*> expect(int process, std::string_view identifier);

    // Answers the program's end of a new line: on the old one may lie what the process had said as another program.
    // One that runs no manifest's file gets the line of a nobody.
    Result<Descriptor> adopt(int process);

private:
    class Identity;
    struct Expected {
        std::shared_ptr<Identity> identity;
        const Manifest* manifest;
    };

    std::vector<const Manifest*> candidatesFor(int process);

    Launcher& launcher_;
    std::map<int, Expected> expected_;
};

Process nobody(int process, std::shared_ptr<MessagePipe> line);

}  // namespace launch
