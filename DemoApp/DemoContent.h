#pragma once

#include "DemoApp/SDAItemSource.h"

// The tables of what there is to demonstrate.
namespace demo {

struct Sample {
    // A file URL with only a name, "file:kitten.jpg", stands for that file of the bundle.
    SharedItem content;
    std::string subject = {};       // of a file: its name without the extension
    std::string_view preview = {};  // of the bundle's "NAME-preview.png"; an image is its own
    std::string_view dataTypeID = {};
};

struct Group {
    std::string_view fakeBundleID;
    float fakeDuration;  // of each sample, in seconds
    std::int64_t fakeBytes;
    std::vector<Sample> samples;
};

struct Choice {
    const Group* group;
    std::optional<std::size_t> position;  // none: all
};

struct Type {
    std::string_view name;
    std::vector<Choice> choices;
};

struct Category {
    std::string_view name;
    std::vector<Type> types;
};

const std::vector<Category>& categories();

}  // namespace demo
