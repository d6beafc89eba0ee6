#pragma once

#include "platform/values/Files.h"

// The files that are shipped beside the programs: pages, texts, drawings and asset bundles.
Path resourcesFolder();

// The plug-ins among them of one kind, such as "parleyservice", by name.
std::vector<Path> plugInPathsWithExtension(std::string_view extension);

// The file of that name in the folder, else the drawing that stands for it at every scale: "Case@2x.png" finds
// "Case.svg". A name that holds a folder finds nothing.
std::optional<Path> findResource(const Path& folder, std::string_view name);

// A picture's name without extension and scale.
std::string_view resourceStem(std::string_view name);
