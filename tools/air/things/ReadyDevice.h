#pragma once

#include "tools/air/things/Thing.h"
#include "vuvidir/setup/SFSystemService.h"

namespace things {

// A TV box or speaker that the device beside it has set up earlier. It takes profiles, and keeps the last one.
class ReadyDevice final : public Thing {
public:
    ReadyDevice(Body& body, Dictionary description, std::optional<Path> saveFile)
        : body_(body), description_(std::move(description)), saveFile_(std::move(saveFile)) {}

    Result<void> start() override;

private:
    Result<void> keep(const Bytes& profile) const;

    Body& body_;
    const Dictionary description_;
    const std::optional<Path> saveFile_;
    SFSystemService service_{[this](const Bytes& profile) { return keep(profile); }};
};

}  // namespace things
