"""A sender converts what its receiver cannot show, and keeps the computer awake, with the computer's own tools."""

import shutil
import signal
import subprocess
import tempfile
import unittest
from pathlib import Path

from beamers import CONVEYD, Beamers, names_in, start_receiving, write_script
from device import is_alive, read_text, wait_for
from isolation import enter_own_network

OLD = {"heif-images": False, "hevc-videos": False}
FILMED = "2020-01-02T03:04:05"
# What a camera writes into a photo: that its pixels are still to be turned, or not.
TO_BE_TURNED, UPRIGHT = (b"Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0" + bytes([orientation]) + bytes(6)
                         for orientation in (6, 1))


def tool(*words):
    return subprocess.run(list(map(str, words)), check=True, capture_output=True, text=True).stdout


def codecs_of(file):
    return tool("ffprobe", "-v", "error", "-show_entries", "stream=codec_name", "-of", "csv=p=0", f"file:{file}").split()


class Conversion(Beamers):
    @classmethod
    def setUpClass(cls):
        made = Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        picture = "ffmpeg", "-f", "lavfi", "-i", "testsrc=s=64x64:d=1"
        tool(*picture, "-frames:v", 1, made / "a.png")
        tool(*picture, "-f", "lavfi", "-i", "sine=d=1", "-c:v", "libx265", "-pix_fmt", "yuv420p",
             "-metadata", f"creation_time={FILMED}Z", made / "a.mov")
        tool(*picture, "-frames:v", 1, made / "a.jpg")
        jpeg = (made / "a.jpg").read_bytes()
        (made / "a.jpg").write_bytes(jpeg[:2] + b"\xff\xe1" + (len(TO_BE_TURNED) + 2).to_bytes(2, "big") + TO_BE_TURNED + jpeg[2:])
        tool("heif-enc", made / "a.jpg", "-o", made / "a.heic")
        tool("heif-enc", made / "a.png", made / "a.png", "-o", made / "two.heic")
        cls.heic, cls.two_images, cls.hevc = ((made / name).read_bytes() for name in ("a.heic", "two.heic", "a.mov"))

    def start_both(self, sofa_facts, tools=None, desk_facts=None):
        """`tools` are the scripts that Desk finds in its PATH, by name; None: the computer's own."""
        self.tools = Path(self.enterContext(tempfile.TemporaryDirectory()))
        for name, text in (tools or {}).items():
            write_script(self.tools / name, text)
        self.desk = self.start_device("Desk", desk_facts, environment={} if tools is None else {"PATH": str(self.tools)})
        self.sofa = self.start_device("Sofa", sofa_facts)
        self.downloads = self.sofa.folder / "Downloads"
        self.receiver = start_receiving(self.sofa, "--yes")

    def assert_nothing_generated_is_left(self):
        wait_for(lambda: not names_in(self.desk.folder / "run/tmp"), "the generated files to go")

    def test_an_old_device_gets_what_it_can_show(self):
        self.start_both(OLD)
        self.assertRegex(self.send(self.write("IMG_7.heic", self.heic)),
                         r"Converting IMG_7\.heic, since Sofa cannot show it\.\nAsking Sofa to accept IMG_7\.jpg \(")
        self.write("live.stirpic/live.heic", self.heic)
        self.write("live.stirpic/live.mov", self.hevc)
        as_they_are = {"cut.heic": self.heic[:-100], "two.heic": self.two_images, "cut.mov": self.hevc[:-100]}
        contents = {"a.heic": self.heic, "a.jpg": b"another", "-i $(x).heic": self.heic, "%d.heif": self.heic,
                    "clip.mov": self.hevc, **as_they_are}
        said = self.send(self.desk.scratch / "live.stirpic", *(self.write(*file) for file in contents.items()))
        self.receiver.wait_for_output("Done. Added to Framehall", 2)

        self.assertEqual(names_in(self.downloads), sorted(["IMG_7.jpg", "a.jpg", "a 2.jpg", "-i $(x).jpg", "%d.jpg",
                                                           "clip.mov", "live.stirpic", *as_they_are]))
        for name in "IMG_7.jpg", "-i $(x).jpg", "live.stirpic/live.jpg":
            picture = (self.downloads / name).read_bytes()
            self.assertEqual((picture[:3], UPRIGHT in picture), (b"\xff\xd8\xff", True))
        for name in "clip.mov", "live.stirpic/live.mov":
            self.assertEqual(codecs_of(self.downloads / name), ["h264", "aac"])
            self.assertIn(FILMED, tool("ffprobe", "-show_format", self.downloads / name))
        for name, content in as_they_are.items():
            self.assertRegex(said, f"Cannot convert {name}: .*\\. Sending it as it is\\.\n")
            self.assertEqual((self.downloads / name).read_bytes(), content)
        self.assertEqual({name: (self.desk.scratch / name).read_bytes() for name in contents}, contents)
        self.assert_nothing_generated_is_left()

    def test_files_go_as_they_are_where_nothing_is_needed_wanted_or_installed(self):
        self.start_both({}, tools={})
        files = []

        def send(name):
            files.extend([self.write(f"{name}.heic", self.heic), self.write(f"{name}.mov", self.hevc)])
            return self.send(*files[-2:])

        self.assertNotIn("onvert", send("new"))
        for fact, value in OLD.items():
            self.sofa.set_fact(fact, value)
        said = send("old")
        self.assertIn("Cannot convert old.heic: heif-convert is not installed (package libheif-examples). "
                      "Sending it as it is.\n", said)
        self.assertIn("Cannot convert old.mov: ffmpeg is not installed (package ffmpeg).", said)
        self.desk.set_fact("keep-originals", True)
        self.assertNotIn("onvert", send("kept"))
        self.assert_saved(self.sofa, files)

    def test_two_run_at_once_and_they_end_with_the_send_or_the_daemon(self):
        endless = f'echo >"$4"; {shutil.which("sleep")} 600 & echo $$ $! >>"$0.running"; wait'
        self.start_both(OLD, tools={"heif-convert": endless})
        noted = self.tools / "heif-convert.running"
        photos = [self.write(f"{number}.heic", self.heic) for number in range(3)]
        for end in lambda: sender.send_signal(signal.SIGINT), lambda: self.desk.signal(CONVEYD, signal.SIGKILL):
            noted.write_text("")
            sender = self.desk.spawn("beam", "send", *photos, "--to", "Sofa")
            wait_for(lambda: len(noted.read_text().splitlines()) == 2, "two conversions")
            end()
            self.assertNotEqual(sender.finish(), 0)
            wait_for(lambda: not any(map(is_alive, noted.read_text().split())), "the tools to end")
            self.assert_nothing_generated_is_left()
            self.assertEqual(len(noted.read_text().splitlines()), 2)

    def test_the_computer_is_kept_awake_while_a_transfer_lasts(self):
        inhibitor = f'echo $$ "$@" >>"$0.running"; exec {shutil.which("cat")}'
        self.start_both({}, tools={"systemd-inhibit": inhibitor})
        noted = self.tools / "systemd-inhibit.running"
        file = self.write("a.txt", "a")
        self.send(file)
        self.assertFalse(noted.exists(), "a simulated device has kept the computer awake")

        self.desk.set_fact("keep-awake", True)
        self.receiver.send_signal(signal.SIGINT)
        self.receiver.finish()
        self.receiver = start_receiving(self.sofa)
        sender = self.desk.spawn("beam", "send", file, "--to", "Sofa")
        self.receiver.wait_for_output("Accept?")
        process, *arguments = wait_for(lambda: read_text(noted).split(), "the inhibitor")
        self.assertEqual((arguments[0], arguments[-1], is_alive(process)), ("--what=idle", "cat", True))
        self.receiver.type("y\n")
        self.assertEqual(sender.finish(), 0)
        wait_for(lambda: not is_alive(process), "the inhibitor's end")
        self.assertEqual(len(noted.read_text().splitlines()), 1)


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
