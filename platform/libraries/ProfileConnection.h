#pragma once

#include "platform/libraries/Library.h"

// The way to device management. A configuration profile waits as Library/Profiles/Pending/IDENTIFIER/NAME; nothing
// installs one.
class ProfileConnection : public Library {
public:
    static constexpr std::size_t fileSizeMax = 16 << 20;

    explicit ProfileConnection(Program& program = Program::current()) : Library(program, "Profiles/Pending") {}

    // Data that is no property list is refused. One that waits already under that identifier stays.
    void queueFileDataForAcceptance(Uuid identifier, Bytes data, Path originalFileName, Completion<void> done);

    static bool isFlicketAppInstallationAllowed();
};
