#include "platform/settings/Defaults.h"

#include <algorithm>

#include "platform/values/Text.h"

namespace {

Path fileFor(std::string_view domain, const Path& folder) {
    std::string name = std::string(domain) + ".plist";
    std::ranges::replace(name, '/', ':');
    return folder / name;
}

template <class Number>
std::optional<Number> numberIn(const Value& value) {
    if (const auto* text = value.as<std::string>()) return parseNumber<Number>(*text);
    return value.as<bool>() ? std::nullopt : value.to<Number>();
}

}  // namespace

Defaults::Defaults(std::string_view domain, const Device& device)
    : stored(fileFor(domain, device.libraryFolder() / "Preferences")),
      managed(fileFor(domain, device.libraryFolder() / "Managed Preferences")) {}

Value Defaults::value(std::string_view key) const {
    Value forced = managed.readKept()->at(key);
    return forced.isNull() ? stored.readKept()->at(key) : forced;
}

Dictionary Defaults::all() const {
    Dictionary values = *stored.readKept();
    values.merge(*managed.readKept());
    return values;
}

std::optional<bool> Defaults::boolean(std::string_view key) const {
    const Value found = value(key);
    if (const auto* text = found.as<std::string>()) return *text == "1";
    return found.to<bool>();
}

std::optional<std::int64_t> Defaults::integer(std::string_view key) const { return numberIn<std::int64_t>(value(key)); }

std::optional<double> Defaults::real(std::string_view key) const { return numberIn<double>(value(key)); }

std::optional<std::string> Defaults::text(std::string_view key) const { return value(key).to<std::string>(); }

std::optional<Bytes> Defaults::bytes(std::string_view key) const { return value(key).to<Bytes>(); }

bool Defaults::isManaged(std::string_view key) const { return managed.readKept()->contains(key); }

Result<void> Defaults::updateTexts(std::string_view key,
                                   const std::function<void(std::vector<std::string>&)>& change) const {
    return stored.update([&](Dictionary& values) {
        std::vector<std::string> texts = textsIn(values.at(key));
        change(texts);
        values[key] = toArray(texts);
    });
}
