#include <algorithm>

#include "platform/chatterbase/Names.h"
#include "platform/log/Log.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"
#include "tools/messages/Commands.h"
#include "tools/messages/ListenerCommand.h"

namespace {

// All but those that take something out of the set-up information.
constexpr Capabilities requestCapabilitiesDefault =
    (2 * kCHBListenerCapVelmarLegacyVC - 1) &
    ~(kCHBListenerCapOnDemandChatRegistry | kCHBListenerCapTruncatedChatRegistry | kCHBListenerCapSkipLastMessageLoad |
      kCHBListenerCapOneTimeCode);

// JSON has no items, errors, dates and bytes. Each is written as an object with one key that begins with "$".
Value toJsonForm(const Value& value) {
    if (const Array* array = value.as<Array>()) {
        Array converted;
        for (const Value& element : *array) converted.push_back(toJsonForm(element));
        return converted;
    }
    if (const Dictionary* dictionary = value.as<Dictionary>()) {
        Dictionary converted = *dictionary;
        for (const Entry& entry : converted) entry.value = toJsonForm(entry.value);
        return converted;
    }
    if (const Archived* object = value.as<Archived>())
        return Dictionary{{object->className == messageItemClassName ? "$item" : "$error", toJsonForm(object->fields)}};
    if (value.as<Date>()) return Dictionary{{"$date", value}};
    if (value.as<Bytes>()) return Dictionary{{"$data", value}};
    return value;
}

Result<Value> fromJsonForm(Value value) {
    if (Array* array = value.as<Array>())
        for (Value& element : *array) element = TRY(fromJsonForm(std::move(element)));
    const Dictionary* object = value.as<Dictionary>();
    if (!object) return value;
    for (const Entry& entry : *object) entry.value = TRY(fromJsonForm(std::move(entry.value)));
    if (object->size() != 1 || !object->begin()->key.starts_with('$')) return value;

    const auto& [key, inner] = *object->begin();
    const std::string text = inner.to<std::string>().value_or("?");
    if (key == "$item" && inner.as<Dictionary>())
        return Archived{std::string(messageItemClassName), *inner.as<Dictionary>()};
    if (const auto date = Date::parse(text); key == "$date" && date) return *date;
    if (const auto bytes = fromBase64(text); key == "$data" && bytes) return *bytes;
    return cli::misuse(R"(write {"$item": {...}}, {"$date": "2026-01-31T08:00:00Z"} or {"$data": "BASE64"})");
}

Result<Capabilities> parseMask(std::string_view text) {
    const bool isHexadecimal = text.starts_with("0x");
    const char* const end = text.data() + text.size();
    Capabilities mask = 0;
    const auto [stop, problem] =
        std::from_chars(text.data() + (isHexadecimal ? 2 : 0), end, mask, isHexadecimal ? 16 : 10);
    if (problem != std::errc() || stop != end) return cli::misuse("--capabilities takes a number, such as 0x1001");
    return mask;
}

// Sends one request, or with an empty name none, and prints what the daemon tells for a while. It is not repeated when
// the daemon is lost.
class Requesting final : public ListenerCommand {
public:
    Requesting(std::string name, Array arguments, Capabilities capabilities, Duration wait)
        : ListenerCommand(capabilities), name_(std::move(name)), arguments_(std::move(arguments)), wait_(wait) {}

private:
    void registered(const Dictionary& information) override {
        if (std::exchange(hasBegun_, true)) return;
        if (!name_.empty())
            return daemon_.send(name_, arguments_, [this](const kondu::Answer& answer) { served(answer); });
        print(json::write(toJsonForm(information)));
        limit_.arm(wait_);
    }

    void served(const kondu::Answer& answer) {
        if (answer.error) return Terminal::current()->fail(whyNotServed(answer.error));
        if (!answer.results.empty()) print(json::write(toJsonForm(Dictionary{{"results", answer.results}})));
        limit_.arm(wait_);
    }

    std::string whyNotServed(const Error& error) const {
        if (kondu::isFailure(error, kondu::Failure::badCall))
            return "there is no request " + name_ + " with such arguments; docs/inside/messaging-client.md lists them";
        if (kondu::isFailure(error, kondu::Failure::unanswered))
            return name_ + " was refused: it needs other capabilities";
        return name_ + " may not have been served: " + error.text;
    }

    void heard(const std::string& name, const Array& arguments) override {
        print(formatText(R"({"name":%s,"arguments":%s})", json::write(name), json::write(toJsonForm(arguments))));
    }

    const std::string name_;
    const Array arguments_;
    const Duration wait_;
    bool hasBegun_ = false;
    Timer limit_{Program::current().mainQueue, [] { end(); }};
};

}  // namespace

Result<Task> parseDaemonRequest(Arguments arguments) {
    const std::optional<std::string> mask = takeOption(arguments, "--capabilities");
    const Capabilities capabilities = mask ? TRY(parseMask(*mask)) : requestCapabilitiesDefault;
    const std::optional<Duration> wait = TRY(takeWaitOption(arguments));
    const Arguments words = TRY(cli::operands(std::move(arguments)));

    Array values;
    for (std::size_t place = 1; place < words.size(); ++place) {
        const Result<Value> value = json::read(words[place]);
        if (!value) return cli::misuse(words[place] + R"( is no JSON; a text needs its quotes: '"text"')");
        values.push_back(TRY(fromJsonForm(*value)));
    }
    return ListenerCommand::starting<Requesting>(words.empty() ? "" : words.front(), values, capabilities,
                                                 wait.value_or(words.empty() ? 0s : 1s));
}
