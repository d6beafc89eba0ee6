/*
 * Parses bytes as a pass file and checks the type, the identifier and the encoding of the texts in
 * whatever is accepted.
 */
#include "platform/passes/WalletPass.h"
#include "platform/values/Text.h"
#include "tests/fuzz/Readers.h"

namespace {

// Whatever a file claims, its pass is an ordinary one, with valid texts.
void readPass(ByteView bytes) {
    const Result<WalletPass> pass = WalletPass::fromData({bytes.begin(), bytes.end()});
    if (!pass) return;
    CHECK(pass->type() == WalletPass::Type::ordinary && pass->balance.empty() && fromHex(pass->uniqueID));
    CHECK(isUtf8(pass->localizedDescription) && isUtf8(pass->organization));
    for (const WalletPass::Field& field : pass->fields) CHECK(isUtf8(field.label) && isUtf8(field.value));
}

}  // namespace

std::vector<Reader> readers() {
    // The sample has a number as a value, a field without a label, and both a plain and an escaped
    // non-ASCII letter.
    const char* pass =
        R"({"description": "Zoë", "organization": "a", "fields": [{"label": "Row", "value": 12}, {"value": "\u00e9"}]})";
    return {{readPass, {toBytes(pass)}}};
}
