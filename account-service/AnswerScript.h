#pragma once

#include "platform/http/HttpMessage.h"
#include "platform/queues/Time.h"
#include "platform/settings/SettingsFile.h"

// What the server does with one request in place of the usual, for trying how devices take it.
struct ScriptedAnswer {
    int status = httpStatus::ok;  // with any other the request is not served
    Dictionary fields;            // laid over those of the answer, at any depth. A refusal without any has no body
    std::int64_t waitMilliseconds = 0;
};

// The scripted answers that wait in a server's folder, in a line for each kind of request. For any program.
class AnswerScript {
public:
    explicit AnswerScript(const Path& folder) : file_(folder / "script.plist") {}

    Result<void> add(std::string_view request, const ScriptedAnswer& answer, std::size_t times = 1) const;
    std::optional<ScriptedAnswer> take(std::string_view request) const;

private:
    const SettingsFile file_;
};
