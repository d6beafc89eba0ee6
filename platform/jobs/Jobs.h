#pragma once

#include "platform/jobs/Job.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// The running program's own jobs, by name. They outlast restarts of program and device; docs/inside/launcher.md has the
// rules. For any queue of a program that has a manifest.
namespace jobs {

// Both are on disk when they return. A job of the same name is replaced by this one, which is another job.
Result<void> add(Job job);
Result<void> remove(std::string_view name);  // also succeeds when there is none
std::optional<Job> find(std::string_view name);

struct Run {
    Job job;
    bool expired = false;
    // Removes the job or moves it to its next time. Until then the program's next life gets it again. A transaction is
    // open until this is called or all its copies are gone.
    Task end;
};

// Hears the job of that name, or with an empty name all, whenever one is due: each run once in a life.
Subscription handle(std::string name, std::shared_ptr<Queue> queue, std::function<void(Run)> handler);

}  // namespace jobs
