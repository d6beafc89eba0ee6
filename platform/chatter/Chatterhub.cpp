/*
 * Ties the parts of the service together: the outcome of a write of the store goes to the herald,
 * and a successful one on to storeChanged, which has the counts, the unsent messages and the
 * relaymoor looked at again.
 */
#include "platform/chatter/Chatterhub.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"

Chatterhub::Chatterhub(IMDaemonProtocol& daemon, Program& program)
    : daemon(daemon),
      program(program),
      store(program.device),
      atExit_(program.atExit(program.mainQueue, [this] { store.file.eraseTraces(); })) {
    // Thousands of files would hold up all else.
    store.attachments.removals = program.makeQueue("com.velmar.parleyd.removals");
    store.file.written = [this](const Error& failure) {
        herald.wrote(failure);
        if (!failure) storeChanged();
    };
}

void Chatterhub::storeChanged() {
    herald.countsMayHaveChanged();
    // Before the chats are loaded, a change leads to new counts but leaves the other two alone.
    if (!chats.isLoaded()) return;
    unsent.reviewSoon();
    relaymoor.checkSoonIfDue();
}

MessageTime Chatterhub::currentServerTime() const { return nanoseconds(program.engine.wallTime()); }

std::string Chatterhub::stringGUID() const { return program.device.random.uuid().text(); }

void Chatterhub::reportInconsistency() {
    // The handler is looked up when the queued call runs, so one that is set in the meantime is
    // still called.
    program.mainQueue->async(lifetime_.guard([this] {
        if (inconsistencyHandler) inconsistencyHandler();
    }));
}
