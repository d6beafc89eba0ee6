#include "Daemon/core/LegacyHoldings.h"

#include "platform/crypto/Digest.h"
#include "platform/values/Binary.h"
#include "vuvidir/LegacyMessages.h"

void LegacyHoldings::count(const Dictionary& message) {
    const std::string function = message.get(legacy::functionKey, "");
    const std::size_t size = binary::extentOf(message).memory();
    const Value& node = message.at(legacy::nodeKey);
    if (function == legacy::create) hold(legacy::create, {}, size);
    if (function == legacy::setProperty) hold(legacy::setProperty, message.at(legacy::nameKey), size);
    if (function == legacy::openNode || function == legacy::addNode) hold(function, node, size);
    if (function == legacy::closeNode) hold(legacy::openNode, node, 0);
    if (function == legacy::removeNode) hold(legacy::addNode, node, 0);
}

void LegacyHoldings::hold(std::string_view kind, const Value& identity, std::size_t size) {
    const Bytes key = sha256(binary::encode(Array{kind, identity}));
    size_ += size - std::exchange(sizes_[key], size);
    if (size == 0) sizes_.erase(key);
}
