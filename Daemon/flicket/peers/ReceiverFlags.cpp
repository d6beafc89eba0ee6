#include "Daemon/flicket/peers/ReceiverFlags.h"

#include "Daemon/flicket/support/FlicketProtocol.h"

namespace {
bool hasFlag(const SFNode& node, FlicketFlag flag) { return node.flags.value_or(0) & flag; }
}  // namespace

bool receiverSupportsURLs(const SFNode& node) { return hasFlag(node, kFlicketFlagURLs); }
bool receiverSupportsBlockZip(const SFNode& node) { return hasFlag(node, kFlicketFlagBlockZip); }
bool receiverSupportsPipelining(const SFNode& node) { return hasFlag(node, kFlicketFlagPipelining); }
bool receiverSupportsMixedTypes(const SFNode& node) { return hasFlag(node, kFlicketFlagMixedTypes); }
bool receiverSupportsGlintra(const SFNode& node) { return hasFlag(node, kFlicketFlagGlintra); }

bool receiverSupportsWideGamutPhoto(const SFNode& node) {
    return hasFlag(node, kFlicketFlagWideGamutPhoto) || receiverSupportsMixedTypes(node);
}
