#pragma once

#include "platform/queues/Engine.h"
#include "platform/queues/Random.h"
#include "platform/values/Files.h"

// What outlives the programs of a phone, a watch or a computer: its clock, its folder, its random numbers.
// Its facts and settings lie in the folder (platform/settings).
class Device {
public:
    Device(Engine& engine, Path folder, std::optional<std::uint64_t> seed = {})
        : engine(engine), folder(std::move(folder)), random(seed) {}

    static Device& current();  // the running program's

    // These may not exist yet.
    Path libraryFolder() const { return folder / "Library"; }  // what programs store for good
    Path runFolder() const { return folder / "run"; }  // outlives programs but not a restart: the launcher empties it

    Engine& engine;
    const Path folder;
    Random random;
};
