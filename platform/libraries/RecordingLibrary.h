#pragma once

#include "platform/libraries/Library.h"

// The saved voice recordings: Library/Recordings/IDENTIFIER/ holds the audio file, and Recording.plist with "Name" and
// "Date".
class RecordingLibrary : public Library {
public:
    explicit RecordingLibrary(Program& program = Program::current()) : Library(program, "Recordings") {}

    // Leaves the file where it is, and a recording that is there already too. Answers the recording's URL, which has no
    // scheme: "recording/IDENTIFIER".
    void importRecording(Uuid identifier, Path file, std::string name, Date date, Completion<std::string> done);
};
