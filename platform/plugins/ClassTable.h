#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

// Makes objects by their class name. A program lists its classes in one place; nothing registers itself:
//
//   using Cards = ClassTable<Card, Host&>;
//   Cards allCards() { return {Cards::row<PINCard>("PINCard"), ...}; }
template <class Base, class... Parameters>
class ClassTable {
public:
    struct Row {
        std::string_view name;
        std::function<std::shared_ptr<Base>(Parameters...)> make;
    };

    template <class Class>
    static Row row(std::string_view name) {
        return {name, [](Parameters... given) { return std::make_shared<Class>(std::forward<Parameters>(given)...); }};
    }

    ClassTable(std::initializer_list<Row> rows = {}) : rows_(rows) {}

    static ClassTable joined(const std::vector<ClassTable>& tables) {
        ClassTable all;
        for (const ClassTable& table : tables)
            all.rows_.insert(all.rows_.end(), table.rows_.begin(), table.rows_.end());
        return all;
    }

    // nullptr for a name that is not listed.
    std::shared_ptr<Base> make(std::string_view name, Parameters... given) const {
        for (const Row& row : rows_)
            if (row.name == name) return row.make(std::forward<Parameters>(given)...);
        return nullptr;
    }

    const std::vector<Row>& rows() const { return rows_; }

private:
    std::vector<Row> rows_;
};
