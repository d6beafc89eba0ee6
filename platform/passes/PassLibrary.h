#pragma once

#include "platform/libraries/Library.h"
#include "platform/passes/WalletPass.h"

// A notify name, posted when a pass of any type was added or removed.
inline constexpr const char* walletPassesChangedName = "com.velmar.wallet.passesChanged";

// The passes that the device has received, each as Library/Passes/IDENTIFIER.json.
class PassLibrary : public Library {
public:
    enum class AddStatus { added = 0, failed = 1 };

    explicit PassLibrary(Program& program = Program::current()) : Library(program, "Passes") {}

    static bool canAddPasses();  // a TV box and a speaker have no wallet

    // One that fails does not hold back the others.
    void addPasses(std::vector<WalletPass> passes, std::function<void(AddStatus)> done);

    // These go to the disk on the caller's queue.
    Result<std::vector<WalletPass>> load() const;  // a damaged file is left out
    Result<WalletPass> pass(std::string_view uniqueID) const;
    Result<void> removePass(std::string_view uniqueID) const;

private:
    Result<Path> fileOf(std::string_view uniqueID) const;
};
