#pragma once

#include "platform/ui/Page.h"
#include "platform/values/Files.h"

namespace ui {

// Hears of what a page file names outside itself.
struct PageReferences {
    std::function<std::string(const std::string& key)> text;
    std::function<void(const std::string& name)> image;
};

// Fills an empty page. An error names file and reason.
Result<void> readPageFile(const Path& file, Page& page, const PageReferences& references);

}  // namespace ui
