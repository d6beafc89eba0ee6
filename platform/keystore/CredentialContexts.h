#pragma once

#include "platform/settings/SettingsFile.h"

class Device;
class Random;

// The contexts of a device and the types of credential that each holds. They outlive programs but not a restart of
// the device. Whoever knows a handle may use its context, so only a digest of it is stored. For any thread.
class CredentialContexts {
public:
    // Users seldom destroy their contexts: beyond this many the oldest goes.
    static constexpr std::size_t countMax = 256;

    explicit CredentialContexts(Device& device);

    Result<Bytes> create() const;  // the handle
    Result<void> destroy(ByteView handle) const;
    bool exists(ByteView handle) const;

    Result<void> addCredential(ByteView handle, std::uint32_t type) const;  // fails when the context is gone
    bool holdsCredential(ByteView handle, std::uint32_t type) const;

private:
    Random& random_;
    const SettingsFile file_;
};
