#pragma once

#include <map>

#include "platform/values/Value.h"

// What the picture cache knows besides the pictures: the content of its map file.
struct PictureMaps {
    using KeysByName = std::map<std::string, std::string>;

    std::map<std::string, KeysByName> serviceMap;  // by the service's internal name
    std::map<std::string, Date> keyMap;            // when each picture was last used
    KeysByName customMap;

    static PictureMaps fromPropertyList(const Dictionary& root);  // leaves out what is of the wrong kind
    Dictionary propertyList() const;

    void removeKey(const std::string& key);  // with all names for it
    // Once there are too many: all but those that were used last.
    std::vector<std::string> _expiredKeys() const;

    static constexpr std::size_t keysMax = 3072, keysKept = 1536;
};
