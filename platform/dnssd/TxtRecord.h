#pragma once

#include <string>
#include <vector>

// The items of a TXT record, in their order. A key without a value has the empty text; of equal keys the first counts.
class TxtRecord {
public:
    using Item = std::pair<std::string, std::string>;
    using Iterator = std::vector<Item>::const_iterator;

    TxtRecord() = default;
    TxtRecord(std::initializer_list<Item> items);

    void add(std::string key, std::string value);

    Iterator begin() const { return items_.begin(); }
    Iterator end() const { return items_.end(); }
    Iterator find(std::string_view key) const;
    bool contains(std::string_view key) const { return find(key) != end(); }
    const std::string& at(std::string_view key) const;  // it must be there

    bool operator==(const TxtRecord&) const = default;

private:
    std::vector<Item> items_;
};
