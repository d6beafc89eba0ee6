#include "tools/device/PushCommand.h"

#include "platform/kondu/Connection.h"
#include "platform/push/PushProtocol.h"
#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "tools/cli/Commands.h"
#include "tools/cli/News.h"

Result<void> pushCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 2));
    const Result<Dictionary> userInfo = json::readDictionary(arguments[1]);
    if (!userInfo) return cli::misuse("the user info is no JSON object: " + userInfo.error().text);

    Error answer;
    const auto connection = kondu::Connection::toService(std::string(push::serviceName), Program::current().mainQueue);
    connection->synchronousRemote<push::CourierPush>(daemonLimit)->pushHere(arguments[0], *userInfo, [&](Error error) {
        answer = std::move(error);
    });
    if (kondu::isFailure(answer, kondu::Failure::timedOut))
        return posixError(posix::timedOut, "courierd does not answer");
    return namingDaemon(answer, "courierd");
}
