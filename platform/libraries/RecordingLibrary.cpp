/*
 * Builds a folder with the audio file and its property list aside, on the library's queue, and
 * renames it into the library, so that neither is seen there without the other.
 */
#include "platform/libraries/RecordingLibrary.h"

#include "platform/libraries/UnfinishedEntries.h"
#include "platform/values/PropertyList.h"

void RecordingLibrary::importRecording(Uuid identifier, Path file, std::string name, Date date,
                                       Completion<std::string> done) {
    const auto import = [this, entry = identifier.text(), file = std::move(file), name = std::move(name),
                         date]() -> Result<std::string> {
        // Makes the library's folder, which the rename at the end needs.
        TRY(prepareForItem());
        const auto unfinished = TRY(UnfinishedEntries::make(device_));
        const Bytes properties = TRY(plist::write(Dictionary{{"Name", name}, {"Date", date}}, plist::Format::xml));
        // First, so that an audio file of the same name fails the import and is not replaced.
        TRY(makeFolders(unfinished->pathOf(entry)));
        TRY(replaceFile(unfinished->pathOf(entry) / "Recording.plist", properties));
        TRY(unfinished->addItem(entry, file));
        TRY(unfinished->finish(entry, folder));
        // The same answer comes when the recording was there already, since finish() takes that as
        // success.
        return "recording/" + entry;
    };
    perform(import, std::move(done));
}
