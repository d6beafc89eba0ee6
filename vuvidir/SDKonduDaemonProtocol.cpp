#include "vuvidir/SDKonduDaemonProtocol.h"

#include "platform/kondu/Proxy.h"

namespace {

struct DaemonProxy final : kondu::Proxy<SDKonduDaemonProtocol> {
    void establishConnectionWithCompletionHandler(kondu::Reply<Error> completion) override {
        send<&SDKonduDaemonProtocol::establishConnectionWithCompletionHandler>(std::move(completion));
    }
};

}  // namespace

template <>
const kondu::Interface& kondu::interfaceOf<SDKonduDaemonProtocol>() {
    static const Interface interface = describe<DaemonProxy>(
        "SDKonduDaemonProtocol", {method<&SDKonduDaemonProtocol::establishConnectionWithCompletionHandler>()});
    return interface;
}
