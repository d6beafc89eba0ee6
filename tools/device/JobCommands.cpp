#include "tools/device/JobCommands.h"

#include "platform/jobs/JobList.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"

namespace {

std::string describeJob(const jobs::Entry& job, const jobs::Circumstances& now) {
    std::string line = job.name + "  " + job.program + "  ";
    line += job.standing ? "standing" : cli::localTime(job.start.value_or(now.time));
    if (job.intervalSeconds) line += formatText(", every %.0f s", *job.intervalSeconds);
    if (job.end) line += ", until " + cli::localTime(*job.end);
    if (job.isDue(now)) return line + "  due";
    const std::vector<std::string> unmet = job.unmetConditions(now);
    return unmet.empty() ? line : line + "  waits for " + join(unmet, ", ");
}

}  // namespace

Result<void> jobListCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const auto now = jobs::Circumstances::of(Device::current());
    std::vector<std::string> lines;
    for (const jobs::Entry& job : jobs::JobList().read()) lines.push_back(describeJob(job, now));
    cli::printList(lines, "There are no jobs.");
    return {};
}

Result<void> jobRunCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    Error refusal = posixError(
        posix::noSuchFile, "there is no job " + arguments[0] + "; " + cli::toType("device job list") + " lists them");
    TRY(jobs::JobList().change([&](std::vector<jobs::Entry>& entries) {
        for (jobs::Entry& job : entries) {
            if (job.name != arguments[0]) continue;
            job.forced = !job.standing;
            refusal = job.forced ? Error() : posixError(posix::invalidArgument, "a standing job has nothing to run");
        }
    }));
    return refusal;
}
