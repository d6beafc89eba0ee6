#pragma once

#include "vuvidir/SFNode.h"

// What a receiver says of itself in its TXT record. A node without flags supports nothing.
bool receiverSupportsURLs(const SFNode& node);
bool receiverSupportsBlockZip(const SFNode& node);
bool receiverSupportsPipelining(const SFNode& node);
bool receiverSupportsMixedTypes(const SFNode& node);
bool receiverSupportsGlintra(const SFNode& node);
bool receiverSupportsWideGamutPhoto(const SFNode& node);
