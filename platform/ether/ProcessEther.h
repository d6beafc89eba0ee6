#pragma once

#include "platform/ether/Ether.h"
#include "platform/values/Files.h"

// Connects to the neighbourhood process, and starts it when there is none.
class ProcessEther final : public Ether {
public:
    ProcessEther();  // what the environment names, and the etherd that lies beside this program
    ProcessEther(Path folder, Path program);

    Result<std::unique_ptr<Stream>> connect() override;

private:
    Result<Descriptor> connectSocket() const;
    Result<void> startProcess(const Descriptor& listener) const;

    const Path folder_, stateFolder_, program_, forwarded_;
};
