#include "account-service/AnswerScript.h"

#include "platform/values/Json.h"

namespace {

// The fields may hold null, which a property list cannot.
Dictionary encode(const ScriptedAnswer& answer) {
    return {{"status", answer.status}, {"fields", json::write(answer.fields)}, {"wait", answer.waitMilliseconds}};
}

ScriptedAnswer decode(const Dictionary& stored) {
    return {stored.get<int>("status", httpStatus::ok), json::readDictionary(stored.get("fields", "")).valueOr({}),
            stored.get("wait", std::int64_t{0})};
}

}  // namespace

Result<void> AnswerScript::add(std::string_view request, const ScriptedAnswer& answer, std::size_t times) const {
    return file_.update([&](Dictionary& script) {
        Array waiting = script.get(request, Array());
        waiting.insert(waiting.end(), times, encode(answer));
        script[request] = std::move(waiting);
    });
}

std::optional<ScriptedAnswer> AnswerScript::take(std::string_view request) const {
    if (file_.read().get(request, Array()).empty()) return {};
    std::optional<ScriptedAnswer> next;
    const Result<void> taken = file_.update([&](Dictionary& script) {
        Array waiting = script.get(request, Array());
        if (waiting.empty()) return;
        next = decode(waiting.front().to<Dictionary>().value_or(Dictionary()));
        waiting.erase(waiting.begin());
        script[request] = std::move(waiting);
    });
    return taken ? next : std::nullopt;
}
