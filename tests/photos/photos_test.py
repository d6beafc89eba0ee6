"""Real devices share photos through the `albums` tool."""

import json
import os
import plistlib
import random
import re
import signal
import sys
import tempfile
import time
import unittest
from pathlib import Path

import ether
import kondu
from device import Device, hold, wait_for

LUMEND = "com.velmar.glimvar.lumend"
PROGRAMS = [LUMEND, "com.velmar.albums", "com.velmar.courierd", "com.velmar.device"]
PYTHON = {"Identifier": "python", "Program": os.path.realpath(sys.executable), "Entitlements": {LUMEND + "-access": True}}
NAMES = re.findall(r"GLIMVAR_NAME\((\w+)\)", (Path(__file__).parents[2] / "platform/glimvar/Names.h").read_text())
REQUESTS = NAMES[NAMES.index("kMSGANextActivityDateFn"):]
KEYS = [name for name in NAMES if name.endswith("Key") and name != "kMSGAFunctionNameKey"]


def albums(device, *arguments):
    return device.run("albums", *arguments).stdout.strip()


def files(device, folder):
    return list((device.folder / folder).glob("*/*.jpg"))


def contents(device, folder):
    return sorted(file.read_bytes() for file in files(device, folder))


class Photos(unittest.TestCase):
    def setUp(self):
        self.ether = self.enterContext(tempfile.TemporaryDirectory(prefix="vuvidir-", ignore_cleanup_errors=True))
        self.ann, self.bob = self.add("Ann", "ann@example.com"), self.add("Bob", "bob@example.com")
        albums(self.ann, "create", "Trip")
        albums(self.ann, "invite", "Trip", "bob@example.com")
        self.assertRegex(albums(self.bob, "list"), "^Trip  an invitation from ann@example.com")
        self.assertIn("with ann@example.com now.", albums(self.bob, "accept", "Trip"))

    def add(self, name, account):
        device = self.enterContext(Device(name, PROGRAMS, [PYTHON], facts={"account": account},
                                          environment={"QUOLM_ETHER": self.ether}))
        device.wait_for_process(LUMEND)  # since its account is new to it
        return device

    def picture(self, size=3000):
        file = self.ann.scratch / f"{random.getrandbits(64)}.jpg"
        file.write_bytes(random.randbytes(size))
        return file

    def assert_refused(self, device, why, *arguments):
        done = device.run("albums", *arguments, check=False)
        self.assertEqual(done.returncode, 1)
        self.assertIn(why, done.stderr)
        return done.stdout.strip()

    def test_the_life_of_an_album(self):
        """One story, since devices take long to start."""
        self.bad_input_changes_nothing()
        self.a_damaged_file_is_told_and_replaced()
        self.kill_everything(self.rights_and_the_budget())

        self.assert_refused(self.ann, "no number in US; begin with + and its country's code", "invite", "Trip", "0170 12345678")
        self.assert_refused(self.ann, f"{self.ether} is a folder. Name the photos in it, as with {self.ether}/*.jpg.", "add", "Trip", self.ether)
        self.ann.set_fact("country", "DE")
        self.assertEqual(albums(self.ann, "invite", "Trip", "0170 12345678"),
                         "Invited +4917012345678.\nNobody has +4917012345678 yet.")
        self.assertCountEqual(albums(self.ann, "show", "Trip").splitlines()[:2],
                              ["bob@example.com shares it.", "+4917012345678 is invited."])
        albums(self.ann, "uninvite", "Trip", "bob@example.com")
        wait_for(lambda: not files(self.bob, "Store/Glimvar/albums") and albums(self.bob, "list") == "There are no albums.", "the album to go")
        budget = self.ann.folder / "Store/Glimvar/stream/ann@example%2Ecom/powerBudget.plist"
        self.ann.tool("push", "com.velmar.glimvar.subscription.push", json.dumps({"r": "ann@example.com"}))
        wait_for(lambda: budget.exists() and plistlib.loads(budget.read_bytes())["push"] > time.time(), "time after a push")

    def rights_and_the_budget(self):
        """Answers the picture that it leaves in the album."""
        ann, bob, picture = self.ann, self.bob, self.picture()
        self.assertEqual(self.assert_refused(bob, "only the album's owner adds photos", "add", "Trip", picture), "")
        self.assert_refused(bob, "only its owner changes", "rename", "Trip", "Mine")
        self.assert_refused(bob, "only its owner deletes", "delete", "Trip")
        guid = albums(ann, "list").split()[-1]
        trap = albums(bob, "create", guid)
        albums(bob, "invite", trap, "ann@example.com")
        wait_for(lambda: trap in albums(ann, "list"), "an invitation to an album that is called like another's GUID")
        albums(ann, "contributors", guid, "on")
        albums(bob, "delete", trap)
        self.the_user_means_his_own_album()
        albums(bob, "remove", albums(bob, "add", "Trip", picture))

        bob.tool("set", "server-bags", json.dumps({"0": {f"pictide-time-after-{when}": 0 for when in ("push", "foreground", "reset")}}))
        bob.tool("power", "--unplugged")
        bob.signal(LUMEND, signal.SIGKILL)  # and with it the foreground of the commands above
        photo = albums(ann, "add", "Trip", picture)
        wait_for(lambda: "1 photo  (new)" in albums(bob, "list"), "the news")
        self.assertIn("0 to send and 1 to fetch", albums(bob, "status"))
        self.assertEqual(Path(albums(bob, "show", "Trip").split()[1]).read_bytes(), picture.read_bytes())
        self.assertNotIn("(new)", albums(bob, "list"))

        bob.set_fact("wifi", False)
        self.assert_refused(bob, "Queued: it will go by itself when there is a network.", "comment", photo, "Nice!")
        waiting = self.assert_refused(bob, "Queued", "add", "Trip", picture)
        albums(ann, "contributors", guid, "off")
        bob.set_fact("wifi", True)
        refused = re.compile(r"\((.*)\) was refused: only the album's owner adds photos")
        wait_for(lambda: refused.findall(albums(bob, "status")) == [waiting], "the refusal")
        albums(bob, "remove", waiting)
        self.assertNotIn("refused", albums(bob, "status"))
        wait_for(lambda: "bob@example.com: Nice!" in albums(ann, "show", "Trip"), "the comment")
        bob.set_fact("external-power", True)
        self.another_account_hides_no_failure()
        return picture

    def the_user_means_his_own_album(self):
        ann, bob = self.ann, self.bob
        albums(bob, "request", "kMSGAModelAddAlbumFn", json.dumps({"kMSGAAlbumKey": {"GUID": "Trip", "name": "Trip"}}))
        albums(bob, "invite", "Trip", "ann@example.com")
        wait_for(lambda: "an invitation" in albums(ann, "list"), "an invitation to an album whose GUID is another's name")
        for answer in "accept", "leave":
            self.assert_refused(ann, "(your own), Trip (bob@example.com).", "add", "Trip", self.picture())
            albums(ann, answer, "Trip")
        albums(ann, "remove", albums(ann, "add", "Trip", self.picture()))
        albums(bob, "delete", "Trip")

    def another_account_hides_no_failure(self):
        bob, album = self.bob, albums(self.bob, "create", "Shelved")
        etherd = hold(ether.process(Path(self.ether)))
        deleting = bob.spawn("albums", "delete", album)
        wait_for(lambda: "1 to send" in albums(bob, "status"), "the deletion in the queue")
        bob.set_fact("account", "eve@example.com")
        os.kill(etherd, signal.SIGCONT)
        self.assertEqual(deleting.finish(), 1, deleting.output())
        self.assertIn("Queued: it will go by itself once the same account is signed in again.", deleting.output())
        bob.set_fact("account", "bob@example.com")
        wait_for(lambda: "Shelved" not in albums(bob, "list"), "the deletion")

    def kill_everything(self, earlier):
        ann, bob, tablet = self.ann, self.bob, self.add("Tablet", "ann@example.com")
        pictures = [self.picture(400_000) for _ in range(50)]
        ann.set_fact("wifi", False)
        self.assert_refused(ann, "Queued", "stream", "add", *pictures[:25])
        self.assert_refused(ann, "Queued", "add", "Trip", *pictures[25:])
        ann.set_fact("wifi", True)

        def arrived():
            return len(files(tablet, "Library/Photos")) + len(files(bob, "Store/Glimvar/albums")) - 1

        def kill_etherd():
            for process in Path("/proc").glob("[0-9]*"):
                try:
                    if (process / "comm").read_text() == "etherd\n" and any(
                            os.readlink(file).startswith(self.ether) for file in (process / "fd").iterdir()):
                        os.kill(int(process.name), signal.SIGKILL)
                except OSError:
                    pass

        def kill_launcher(device):
            os.kill(device.launcher_process(), signal.SIGKILL)
            wait_for(lambda: not device.run("device", "start", "--manifests", device.manifest_folder, "--until-exit-of",
                                            os.getpid(), check=False).returncode and device.process("com.velmar.courierd"))

        def kill_lumend(device):
            if process := device.process(LUMEND):
                os.kill(process, signal.SIGKILL)

        for round, kill in enumerate([lambda: kill_lumend(ann), lambda: kill_lumend(tablet), kill_etherd,
                                      lambda: kill_launcher(ann), lambda: kill_lumend(bob), lambda: kill_launcher(tablet)]):
            wait_for(lambda: arrived() > 4 * round, "progress")
            kill()
        wait_for(lambda: arrived() >= 50, "all photos")
        wanted = [file.read_bytes() for file in pictures]
        self.assertTrue(contents(tablet, "Library/Photos") == sorted(wanted[:25]))
        self.assertTrue(contents(bob, "Store/Glimvar/albums") == sorted([*wanted[25:], earlier.read_bytes()]))
        self.assertEqual(len(files(ann, "Library/Photos")), 52)

    def a_damaged_file_is_told_and_replaced(self):
        bob, before = self.bob, albums(self.bob, "list")
        bob.stop()
        for file in (bob.folder / "Store/Glimvar").glob("glimvar.sqlite*"):
            file.write_bytes(b"x" * 4096)
        bob.start()
        self.assert_refused(bob, "The albums cannot be read.", "list")
        bob.stop()
        (bob.folder / "Store/Glimvar/glimvar.sqlite").unlink()
        bob.start()
        self.assertEqual(albums(bob, "list"), before)

    def bad_input_changes_nothing(self):
        ann = self.ann
        before, process = albums(ann, "list"), ann.process(LUMEND)
        album, chance = before.split()[-1], random.Random(1)
        link = ann.folder / "Library/Photos/link/a.jpg"
        link.parent.mkdir(parents=True)
        link.symlink_to(outside := self.picture())
        odd = [7, -1.5, True, "", "../../x", "x" * 3000, b"\0", [], [1, {}, "a"], {"GUID": 1}, [{"GUID": "a", "assets": [7, {}]}]]
        self.assertEqual(len(REQUESTS), 56)

        with kondu.connect(ann.folder, LUMEND + ".albums", "python") as lumend:
            def ask(name, arguments):
                try:
                    return lumend.request({"kMSGAPersonIDKey": "ann@example.com", **arguments, "kMSGAFunctionNameKey": name})
                except kondu.Failure:
                    return None

            for name in REQUESTS:
                for count in (0, 3, 10, len(KEYS)):
                    arguments = {key: chance.choice(odd) for key in chance.sample(KEYS, count)}
                    arguments.pop("kMSGAIsUIForegroundKey", None)  # its reply would be held
                    if name == "kMSGAModelForgetEverythingFn":
                        arguments["kMSGAPersonIDKey"] = chance.choice(odd)
                    silent = ask(name, arguments) is None
                    self.assertEqual(silent, name == "kMSGASetIsUIForegroundFn", (name, arguments))
            self.assertIsNone(ask("no such request", {}))
            for path in (outside, link, link.parent, ann.folder / "Library/Photos/../../facts.plist"):
                ask("kMSGAModelAddAssetCollectionsFn", {"kMSGAAlbumGUIDKey": album, "kMSGAAssetCollectionsKey": [
                    {"GUID": "outside", "assets": [{"path": str(path)}]}]})
        link.unlink()
        for nonsense in ({"r": "../../x"}, {"r": [1]}, {}):
            for topic in ("com.velmar.groupalbums", "com.velmar.glimvar.subscription.push"):
                ann.tool("push", topic, json.dumps(nonsense))
        self.assertEqual(albums(ann, "list"), before)
        self.assertEqual(ann.process(LUMEND), process)
        self.assertEqual([path for path in ann.scratch.rglob("*") if path.name == "x" or "%2F" in path.name], [])


if __name__ == "__main__":
    unittest.main()
