/*
 * Runs a task and turns whatever it throws into an error with code 1, with the text of what()
 * where there is one.
 */
#include "platform/queues/Catching.h"

Result<void> catching(const Task& call) {
    try {
        call();
        return {};
    } catch (const std::exception& exception) {
        return Error{std::string(exceptionErrorDomain), 1, exception.what()};
    } catch (...) {
        return Error{std::string(exceptionErrorDomain), 1, "an exception of unknown kind"};
    }
}
