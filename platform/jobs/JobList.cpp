/*
 * Loads the device's job list from its file and edits it under the file's update, announcing what
 * was changed.
 */
#include "platform/jobs/JobList.h"

#include "platform/settings/Announcements.h"

namespace jobs {
namespace {

struct Stored {
    std::vector<Entry> entries;

    static void fields(auto& stored, auto field) { field("jobs", stored.entries); }
};

}  // namespace

Result<std::vector<Entry>> JobList::load() const { return recordFields::decode<Stored>(TRY(file_.load())).entries; }

std::vector<Entry> JobList::read() const { return recordFields::decode<Stored>(file_.read()).entries; }

Result<void> JobList::change(const std::function<void(std::vector<Entry>&)>& edit) const {
    bool changed = false;
    TRY(file_.update([&](Dictionary& content) {
        const auto before = recordFields::decode<Stored>(content);
        Stored after = before;
        edit(after.entries);
        // An edit that leaves the entries equal neither rewrites the content nor wakes observers.
        changed = after.entries != before.entries;
        if (changed) content = recordFields::encode(after);
    }));
    // This waits until the update has returned, so that whoever hears it can read the new list. A
    // failed update has already left through TRY.
    if (changed) announce(changedName);
    return {};
}

}  // namespace jobs
