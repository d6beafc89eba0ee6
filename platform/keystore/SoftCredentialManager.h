#pragma once

#include "platform/keystore/CredentialContexts.h"
#include "platform/keystore/CredentialManagerInterface.h"
#include "platform/keystore/Drivex.h"

// The credential manager of a device that has none in its kernel. It makes, finds and destroys contexts and tells what
// they hold; only the key store puts credentials in. Every other command is unsupported. For any thread.
class SoftCredentialManager final : public drivex::Service {
public:
    explicit SoftCredentialManager(Device& device) : contexts_(device) {}

    drivex::Status call(drivex::Call& call) override;

private:
    Result<void> perform(VCMCommand command, ByteView payload, SecureBytes& reply) const;
    Result<void> requireContext(ByteView handle) const;

    const CredentialContexts contexts_;
};
