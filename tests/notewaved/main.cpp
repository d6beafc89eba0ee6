// note-rounds COUNT: in each round observes a fresh name, prints it for another program to post, and waits for it.
#include <cstdio>

#include "platform/launch/ProgramEntry.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"

namespace {

struct Rounds {
    void play(int left) {
        if (left == 0) return Program::current().exit(EXIT_SUCCESS);
        const std::string name = "round-" + std::to_string(left);
        observing = DistributedCenter::current()->observe(name, [this, left](const auto&) { play(left - 1); });
        std::puts(name.c_str());
        std::fflush(stdout);
    }

    Subscription observing;
};

}  // namespace

int main(int argc, char** argv) {
    runProgram(argc, argv, [](const Arguments& arguments) {
        Program::current().shared<Rounds>()->play(std::stoi(arguments.at(0)));
    });
}
