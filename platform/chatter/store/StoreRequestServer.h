#pragma once

#include "platform/chatter/store/Chatterstore.h"

// Answers the requests of KeepwellProtocol.h from a device's store. For one queue.
class StoreRequestServer {
public:
    explicit StoreRequestServer(const Device& device) : device_(device), store_(device) {}

    Dictionary answer(const Dictionary& request);  // a failure lies under "error"

private:
    Result<Dictionary> serve(const Dictionary& request);
    Result<Dictionary> messagesBetweenRows(const Dictionary& request);
    Result<Dictionary> storeMessage(const Dictionary& request);

    const Device& device_;
    Chatterstore store_;
};
