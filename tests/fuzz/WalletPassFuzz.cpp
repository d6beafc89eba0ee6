#include "platform/passes/WalletPass.h"
#include "platform/values/Text.h"

// Whatever a file claims, its pass is an ordinary one, with valid texts.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    const Result<WalletPass> pass = WalletPass::fromData({bytes, bytes + size});
    if (!pass) return 0;
    CHECK(pass->type() == WalletPass::Type::ordinary && pass->balance.empty() && fromHex(pass->uniqueID));
    CHECK(isUtf8(pass->localizedDescription) && isUtf8(pass->organization));
    for (const WalletPass::Field& field : pass->fields) CHECK(isUtf8(field.label) && isUtf8(field.value));
    return 0;
}
