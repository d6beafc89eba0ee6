#pragma once

#include "platform/queues/Program.h"
#include "platform/values/Files.h"

// What a test publishes in a program to make its libraries slow, or to fail single items.
struct LibraryTrouble {
    Duration delay{};
    std::function<bool()> failsItem;  // asked once for each item, in the order of the imports
};

// Base of the device's libraries, each a folder below Library/ that only its owner may enter and that the first import
// makes. An entry is whole or absent. Imports run one after the other on the library's own queue, where they answer
// too. A program has one of each, `Program::shared<PhotoLibrary>()`, for any thread.
class Library {
public:
    template <class T>
    using Completion = std::function<void(Result<T>)>;

    const Path folder;

protected:
    Library(Program& program, std::string_view folderName);

    template <class T, class Work>
    void perform(Work work, Completion<T> done) {
        const auto result = std::make_shared<std::optional<Result<T>>>();
        enqueue([result, work = std::move(work)] { result->emplace(work()); },
                [result, done = std::move(done)] { done(std::move(**result)); });
    }

    Result<void> prepareForItem() const;
    Result<void> storeFile(const std::string& name, ByteView data) const;  // as one item
    Result<std::vector<std::string>> entryNames() const;                   // sorted

    Device& device_;

private:
    void enqueue(Task work, Task answer);

    const std::shared_ptr<Queue> queue_;
};
