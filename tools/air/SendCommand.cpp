#include "tools/air/SendCommand.h"

#include "platform/ether/CourierMessages.h"
#include "platform/values/Text.h"
#include "tools/air/Onlooker.h"
#include "tools/cli/Commands.h"

Result<void> sendCommand(Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 4, 5));
    const std::optional<std::uint16_t> type = parseNumber<std::uint16_t>(arguments[3]);
    if (!type) return cli::misuse("the type is a number from 0 to 65535");
    const std::optional<Bytes> payload = arguments.size() == 5 ? fromHex(arguments[4]) : Bytes();
    if (!payload) return cli::misuse("the payload is pairs of hexadecimal digits");

    Onlooker onlooker;
    const ether::DeviceID to = TRY(onlooker.resolve({arguments[1]})).front();
    const Result<ether::DeviceID> known = TRY(onlooker.askDirectory(ether::directory::List{})).resolve(arguments[0]);
    if (!known && known.error().code != posix::noSuchFile) return known.error();
    const ether::messages::Inject message{known.valueOr(arguments[0]), to, arguments[2], *type, *payload};
    return onlooker.ask<ether::messages::Injected>(ether::ServiceID::messages, message).error();
}
