#include "platform/plinthos/HomeProcess.h"

#include <fcntl.h>

#include "platform/plinthos/HomeFacts.h"
#include "platform/plinthos/HomeProtocol.h"

namespace plinthos {
namespace {

Path runningMark() { return Device::current().runFolder() / "plinthos.lock"; }

}  // namespace

Result<void> checkHomeScreen() {
    if (Facts().get(facts::homeScreen)) return {};
    return makeError(Failure::noHomeScreen, "this device has no home screen");
}

bool isRunning() {
    const Result<Descriptor> mark = openFile(runningMark(), O_RDONLY);
    struct flock holder = {.l_type = F_RDLCK};
    return mark && fcntl(mark->get(), F_OFD_GETLK, &holder) == 0 && holder.l_type != F_UNLCK;
}

Result<Descriptor> markAsRunning() {
    TRY(makeFolders(runningMark().parent_path()));
    // Not the file of an earlier life, which may not have let go of it yet.
    unlink(runningMark().c_str());
    Descriptor mark = TRY(openFile(runningMark(), O_RDWR | O_CREAT));
    struct flock whole = {.l_type = F_WRLCK};
    if (fcntl(mark.get(), F_OFD_SETLK, &whole) != 0) return errnoError(errno, runningMark().native());
    return mark;
}

std::shared_ptr<kondu::Connection> connectOnce(std::string service, std::shared_ptr<Queue> queue) {
    auto connection = kondu::Connection::toService(std::move(service), std::move(queue));
    connection->connectsAgain = false;
    connection->sendsWaitForRoom = false;
    return connection;
}

Error explainLoss(const Error& error, std::string_view peer) {
    if (error.domain != kondu::errorDomain) return error;
    if (isFailure(error, kondu::Failure::tooLarge)) return makeError(Failure::tooMuch, "it is too large to be sent");
    return makeError(Failure::programEnded, std::string(peer) + " has ended, or cannot be started")
        .withUnderlying(error);
}

void restartToTidyUp(std::shared_ptr<Queue> queue) {
    const auto connection = connectOnce(HomeRequests::service, std::move(queue));
    connection->remote<HomeRequests>()->isAlive([connection](Error) {});
}

}  // namespace plinthos
