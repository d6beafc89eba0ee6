#include "plinthos/RendererLink.h"

#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/Renderer.h"
#include "platform/queues/Program.h"

namespace {
constexpr Duration earlyEndLimit = 10s;
constexpr int earlyEndsMax = 3;
}  // namespace

void RendererLink::screenChanged(bool showsPages) {
    if (std::exchange(showsPages_, showsPages) || !showsPages) return;
    earlyEnds_ = 0;
    ask();
}

void RendererLink::ask() {
    Program& program = Program::current();
    if (!connection_) {
        connection_ = kondu::Connection::toService(Renderer::service, program.mainQueue);
        connection_->interrupted = lifetime_.guard([this] { rendererEnded(); });
    }
    askedAt_ = program.engine.now();
    connection_->remote<Renderer>()->showWindow();
}

void RendererLink::rendererEnded() {
    if (!showsPages_) return;
    earlyEnds_ = Program::current().engine.now() - askedAt_ < earlyEndLimit ? earlyEnds_ + 1 : 0;
    if (earlyEnds_ <= earlyEndsMax) return ask();
    home_log.error("There is no window: the renderer does not stay up");
}
