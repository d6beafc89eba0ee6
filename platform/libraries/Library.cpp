/*
 * Gives the libraries their folder, their queue and the ways to write and list entries. An import
 * arrives as work and answer, which run one after the other in a single task on that queue.
 */
#include "platform/libraries/Library.h"

#include <algorithm>

#include "platform/queues/Device.h"

Library::Library(Program& program, std::string_view folderName)
    : folder(program.device.libraryFolder() / folderName),
      device_(program.device),
      queue_(program.makeQueue("com.velmar.library." + std::string(folderName))) {}

void Library::enqueue(Task work, Task answer) {
    Task task = [&engine = device_.engine, work = std::move(work), answer = std::move(answer)] {
        engine.blocking(work);
        answer();
    };
    if (const auto trouble = queue_->program.find<LibraryTrouble>())
        queue_->after(trouble->delay, std::move(task));
    else
        queue_->async(std::move(task));
}

Result<void> Library::prepareForItem() const {
    const auto trouble = queue_->program.find<LibraryTrouble>();
    // Before the folder is made, so an item failed on purpose leaves no trace.
    if (trouble && trouble->failsItem && trouble->failsItem()) return posixError(posix::inputOutput);
    return makeFolders(folder);
}

Result<void> Library::storeFile(const std::string& name, ByteView data) const {
    TRY(prepareForItem());
    return replaceFile(folder / name, data);
}

Result<std::vector<std::string>> Library::entryNames() const {
    std::vector<std::string> names;
    std::error_code problem;
    for (std::filesystem::directory_iterator entry(folder, problem), end; entry != end; entry.increment(problem))
        if (std::string name = entry->path().filename(); !name.starts_with('.')) names.push_back(std::move(name));
    // Before the first import there is no folder, which counts as an empty library. A listing that
    // breaks off is an error, not a shorter list.
    if (problem && problem != std::errc::no_such_file_or_directory) return errnoError(problem.value(), folder.native());
    std::ranges::sort(names);
    return names;
}
