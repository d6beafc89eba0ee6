/*
 * A published table wins; the system's is asked for only when the program finds none.
 */
#include "platform/mounts/MountTable.h"

#include "platform/mounts/SystemMountTable.h"
#include "platform/queues/Program.h"

std::shared_ptr<MountTable> MountTable::current() {
    Program& program = Program::current();
    if (auto published = program.find<MountTable>()) return published;
    return program.shared<SystemMountTable>();
}
