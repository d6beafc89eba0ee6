#pragma once

#include "platform/kondu/Interface.h"

// What each of conveyd's per-feature services answers besides its own interface. A client's first call, also after an
// interruption: `connection->remote<SDKonduDaemonProtocol>()->establishConnectionWithCompletionHandler(...)`.
struct SDKonduDaemonProtocol {
    virtual ~SDKonduDaemonProtocol() = default;
    virtual void establishConnectionWithCompletionHandler(kondu::Reply<Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SDKonduDaemonProtocol>();
