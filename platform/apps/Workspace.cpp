/*
 * Chooses the workspace: a published one wins, else the program shares one SystemWorkspace.
 */
#include "platform/apps/Workspace.h"

#include "platform/apps/SystemWorkspace.h"
#include "platform/queues/Program.h"

std::shared_ptr<Workspace> Workspace::current() {
    Program& program = Program::current();
    if (const auto published = program.find<Workspace>()) return published;
    return program.shared<SystemWorkspace>();
}
