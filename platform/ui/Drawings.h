#pragma once

#include "platform/values/Files.h"

namespace ui {

// Finds the file behind an image's name. The drawings of all programs lie in one folder of the resources; there each
// table NAME.names.json lets further names share a drawing. "app:IDENTIFIER" is such a name, for the sign on an icon.
class Drawings {
public:
    Drawings();

    // A path finds only a file among the resources. An app without a sign of its own gets a general one.
    std::optional<Path> find(std::string_view name) const;

private:
    const Path resources_;
    Dictionary sharedNames_;
};

}  // namespace ui
