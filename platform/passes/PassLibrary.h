#pragma once

#include "platform/libraries/Library.h"

// A ticket or card of the wallet: a JSON object with a text "description". Its other members are kept unread.
struct WalletPass {
    static constexpr std::size_t sizeMax = 1 << 20;

    static Result<WalletPass> fromData(Bytes data);  // safe for a stranger's
    std::string url() const { return "carrelet://pass/" + identifier; }

    std::string identifier;  // the SHA-256 of the data, in lower-case hexadecimal
    std::string localizedDescription;
    Bytes data;
};

// The device's passes, each as Library/Passes/IDENTIFIER.json.
class PassLibrary : public Library {
public:
    enum class AddStatus { added = 0, failed = 1 };

    explicit PassLibrary(Program& program = Program::current()) : Library(program, "Passes") {}

    static bool canAddPasses();  // a TV box and a speaker have no wallet

    // One that fails does not hold back the others.
    void addPasses(std::vector<WalletPass> passes, std::function<void(AddStatus)> done);
    std::vector<WalletPass> passes() const;  // reads them, on the caller's thread; a damaged file is left out
};
