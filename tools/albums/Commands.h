#pragma once

#include "tools/albums/App.h"

struct AlbumsCommand {
    std::string_view name, arguments, summary;
    std::size_t operandsMin, operandsMax;
    Result<void> (*run)(App& app, const Arguments& operands);
};

std::span<const AlbumsCommand> allAlbumsCommands();
