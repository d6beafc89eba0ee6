/*
 * Checks on a test device that a sound file gives its own length, while a playlist, a pipe and a
 * missing file give 0.
 */
#include "platform/conversion/MediaDuration.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/testing/TestWorld.h"

namespace {

TEST(MediaDuration, IsThatOfTheFileItselfAndNeverOfOneThatItNames) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const Path sound = phone.folder / "-sound.wav", playlist = phone.folder / "list.mp4", pipe = phone.folder / "pipe";
    Bytes wave = *fromHex("52494646a43e000057415645666d74201000000001000100401f0000401f00000100080064617461803e0000");
    wave.resize(wave.size() + 16'000);
    *replaceFile(sound, wave);
    *replaceFile(playlist, toBytes("#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-MEDIA-SEQUENCE:0\n#EXTINF:2,\nfile:" +
                                   sound.native() + "\n#EXT-X-ENDLIST\n"));
    // Nobody writes to this pipe, so code that simply opened it for reading would hang.
    mkfifo(pipe.c_str(), ownerOnlyFile);

    EXPECT_EQ(phone.run([&] { return mediaDuration(sound); }), 2);
    // The playlist names the sound file, so a length here would mean that the tool had followed
    // it.
    for (const Path& file : {playlist, pipe, phone.folder / "missing"})
        EXPECT_EQ(phone.run([&] { return mediaDuration(file); }), 0) << file;
}

}  // namespace
