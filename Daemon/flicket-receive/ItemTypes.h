#pragma once

#include "vuvidir/SFFlicketTransfer.h"

// Groups the announced files by their type, and the links by the app that opens them or else by their scheme.
std::vector<SFFlicketTransferItem> itemTypesForTransfer(const SFFlicketTransfer& transfer);
