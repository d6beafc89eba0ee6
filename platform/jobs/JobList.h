#pragma once

#include "platform/jobs/Entry.h"
#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/settings/SettingsFile.h"

namespace jobs {

inline constexpr Log jobsLog{"jobs"};

inline constexpr const char* changedName = "com.velmar.jobs.changed";  // posted after a change of the list
inline constexpr const char* dueName = "com.velmar.jobs.due";          // the launcher's word that handlers should look

// All jobs of a device, in one property list that programs and the launcher change under its lock. For any thread.
class JobList {
public:
    explicit JobList(const Device& device = Device::current())
        : file_(device.libraryFolder() / "Jobs/jobs.plist", WhenDamaged::startAfresh) {}

    Result<std::vector<Entry>> load() const;
    std::vector<Entry> read() const;  // empty when that fails
    Result<void> change(const std::function<void(std::vector<Entry>&)>& edit) const;

private:
    SettingsFile file_;
};

}  // namespace jobs
