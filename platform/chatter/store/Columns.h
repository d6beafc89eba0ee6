#pragma once

#include "platform/database/Database.h"
#include "platform/values/Binary.h"

// Between the fields of a record and the columns of its table, which have the same names. Arrays and dictionaries lie
// there in the binary form of values.
template <class Record, auto list>
struct Columns {
    // "m.a, m.b" for the prefix "m."
    static std::string names(std::string_view prefix) {
        return joined([&](const std::string& name) { return std::string(prefix) + name; });
    }

    // Its arguments are values(), then those of the further column's value.
    static std::string upsert(const std::string& table, const std::string& column = {}, const std::string& value = {}) {
        const auto further = [&](const std::string& text) { return column.empty() ? "" : ", " + text; };
        const auto assignment = [](const std::string& name) { return name + " = excluded." + name; };
        return "INSERT INTO " + table + " (" + names("") + further(column) + ") VALUES (" +
               joined([](const std::string&) { return "?"; }) + further(value) + ") ON CONFLICT (GUID) DO UPDATE SET " +
               joined(assignment) + further(assignment(column));
    }

    static Result<Array> values(const Record& record) {
        Array all;
        bool fits = true;
        list(record, [&]<class T>(std::string_view, const T& member) {
            if constexpr (isEncoded<T>) {
                const binary::Extent extent = binary::extentOf(Value(member));
                fits = fits && extent.depth <= depthMax && extent.memory() <= memoryMax;
                all.push_back(member.empty() ? Bytes() : binary::encode(member));
            } else if constexpr (std::is_scalar_v<T>) {
                all.push_back(static_cast<std::int64_t>(member));
            } else {
                fits = fits && member.size() <= memoryMax;
                all.push_back(member);
            }
        });
        if (!fits) return posixError(posix::invalidArgument, "a value is too large or nests too deep");
        return all;
    }

    // From the row's columns after the first `skipped`.
    static Record read(const sql::Statement& row, int skipped) {
        Record record;
        int column = skipped;
        list(record, [&]<class T>(std::string_view, T& member) {
            if constexpr (isEncoded<T>)
                member = binary::decode(row.bytes(column)).value_or(Value()).template to<T>().value_or(T());
            else if constexpr (std::is_scalar_v<T>)
                member = static_cast<T>(row.integer(column));
            else if constexpr (std::same_as<T, Bytes>)
                member = row.bytes(column);
            else
                member = row.text(column);
            ++column;
        });
        return record;
    }

private:
    // What is stored must still fit into a frame when it lies inside a list of chats.
    static constexpr int depthMax = 16;
    static constexpr std::size_t memoryMax = 1 << 20;

    template <class T>
    static constexpr bool isEncoded = std::same_as<T, Array> || std::same_as<T, Dictionary>;

    static std::string joined(auto piece) {
        std::string text;
        const Record record;
        list(record, [&](std::string_view name, const auto&) {
            text.append(text.empty() ? "" : ", ").append(piece(std::string(name)));
        });
        return text;
    }
};
