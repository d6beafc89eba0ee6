#include "platform/ether/Ether.h"

#include "platform/ether/ProcessEther.h"
#include "platform/queues/Program.h"

std::shared_ptr<Ether> Ether::current() {
    Program& program = Program::current();
    if (auto published = program.find<Ether>()) return published;
    return program.shared<ProcessEther>();
}
