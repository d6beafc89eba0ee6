"""The `device` tool as a person uses it."""

import hashlib
import os
import plistlib
import shutil
import subprocess
import unittest
from pathlib import Path

from device import BIN_DIR, Device, is_alive, wait_for


class DeviceTool(unittest.TestCase):
    def test_facts_and_preferences_keep_their_types_and_running_programs_are_told(self):
        with Device(programs=[], facts={"name": "123"}) as phone:
            watcher = phone.spawn("launch-subject", "watch", "com.velmar.Vuvidir.prefsChanged")
            profiles = phone.spawn("launch-subject", "watch", "com.velmar.ManagedConfiguration.profileListChanged")
            watcher.wait_for_output("state")
            profiles.wait_for_output("state")
            steps = [
                ("set wifi off", "get wifi", "no"),
                ("unset wifi", "get wifi", "yes"),
                ("set wifi-capabilities [58]", "get wifi-capabilities", "[58]"),
                ("set account Ann@Example.com", "get account", "ann@example.com"),
                ("set country DE", "get country", "DE"),
                ("set account 030/123456", "get account", "+4930123456"),
                ('set account-phones ["030/123456"]', "get account-phones", '["+4930123456"]'),
                ("set account ann@example.com", "get account-phones", '["+4930123456"]'),
                ("set account-sign-in-date 1", "get account-phones", '["+4930123456"]'),  # as if a server had given all
                ("set account bob@example.com", "get account-phones", "[]"),
                ("set phone-number +49-030-123456", "get phone-number", "+4930123456"),
                ("lock-state locked", "lock-state", "locked"),
                ("lock-state locked-since-boot", "get unlocked-since-boot", "no"),
                ("prefs set A 5", "prefs get A", "5"),
                ("prefs set A yes --managed", "prefs get A", "yes"),
                ("prefs remove A --managed", "prefs get A", "5"),
                ("prefs set B 1 --type text", "prefs get B", "1"),
            ]
            for change, question, answer in steps:
                phone.tool(*change.split())
                self.assertEqual(phone.tool(*question.split()), answer, change)
            watcher.wait_for_output("state", count=2)
            profiles.wait_for_output("state", count=2)
            self.assertEqual(phone.tool("get", "name"), "123")
            stored = plistlib.loads((phone.folder / "Library/Preferences/com.velmar.Vuvidir.plist").read_bytes())
            self.assertEqual(stored, {"A": 5, "B": "1", "DisableZPLK": True, "EnableDemoMode": True,
                                      "AlternateService": False})

            refusals = [("set wifi perhaps", 1), ("set wrist left", 1), ("set phone-number 0151", 1), ("set nothing 1", 1),
                        ("set wifi-capabilities {}", 1), ("prefs get C", 1), ("start", 1), ("set wifi", 2), ("dance", 2)]
            for words, status in refusals:
                self.assertEqual(phone.run("device", *words.split(), check=False).returncode, status, words)

    def test_damaged_files_are_named_and_left_as_they_are(self):
        with Device(programs=[], facts={"name": "Ann's"}, preferences={"A": 5}) as phone:
            phone.run("device", "passcode", input="1234\n")
            registry = phone.folder / "Library/Pairing/registry"
            registry.parent.mkdir(parents=True)
            registry.write_bytes(b"no registry")
            phone.run("device", "--device", f"{phone.folder}/other", "set", "name", "Other")
            commands = {
                "Library/Pairing/registry": (f"pair {phone.folder} {phone.folder}/other", "pair list"),
                "Library/Preferences/com.velmar.Vuvidir.plist": ("prefs get", "prefs set B 1", "prefs remove A"),
                "Library/KeyStore/bag.plist": ("passcode", "unlock"),
                "facts.plist": ("facts", "get name", "set name Other", "unset name", "start --class phone"),
            }
            for name, refused in commands.items():
                file = phone.folder / name
                whole = file.read_bytes()
                file.write_bytes(whole[:-9])
                for command in refused:
                    done = phone.run("device", *command.split(), input="1234\n", check=False)
                    self.assertEqual(done.returncode, 1, command)
                    self.assertIn(f"{file} is damaged", done.stderr, command)
                self.assertEqual(file.read_bytes(), whole[:-9])
                file.write_bytes(whole)
            self.assertEqual((phone.tool("get", "name"), phone.tool("prefs", "get", "A")), ("Ann's", "5"))

    def test_a_damaged_file_of_the_lock_locks_the_device_and_costs_nothing_else(self):
        with Device(programs=[], facts={"account": "ann@example.com"}) as phone:
            phone.folder.joinpath("urgent-facts.plist").write_bytes(b"damaged")
            self.assertEqual((phone.tool("get", "ui-locked"), phone.tool("lock-state")), ("yes", "locked-since-boot"))
            phone.tool("account", "sign-out")
            self.assertEqual(phone.tool("get", "account"), "")
            phone.tool("unlock")
            self.assertEqual((phone.tool("get", "ui-locked"), phone.tool("lock-state")), ("no", "unlocked"))

    def test_the_passcode_is_stored_as_a_digest_only(self):
        with Device(programs=[]) as watch:
            watch.run("device", "passcode", input="open sesame\n")
            stored = (watch.folder / "Library/KeyStore/bag.plist").read_bytes()
            self.assertNotIn(b"open sesame", stored)
            bag = plistlib.loads(stored)
            self.assertEqual(bag["PasscodeDigest"],
                             hashlib.pbkdf2_hmac("sha256", b"open sesame", bag["PasscodeSalt"], 100_000))
            silent = watch.run("device", "passcode", input="", check=False)
            self.assertEqual((silent.returncode, silent.stderr), (1, "There is no line on standard input.\n"))

    def test_devices_by_name_and_the_users_own(self):
        with Device(programs=[]) as phone:
            def tool(*arguments):
                return phone.run("device", *arguments, environment={"QUOLM_DEVICE": ""}).stdout

            self.assertEqual(tool("set", "wifi", "yes"), "Made your own device.\n")
            self.assertEqual(tool("get", "downloads"), f"{phone.scratch}/Downloads\n")
            with subprocess.Popen(["cat"], stdin=subprocess.PIPE) as owner:
                tool("start", "watch", "--manifests", phone.manifest_folder, "--until-exit-of", owner.pid)
                self.assertEqual(tool("--device", "watch", "get", "downloads"), "\n")
                self.assertEqual([row.split()[:2] for row in tool("list").splitlines()],
                                 [["own", "stopped"], ["watch", "running"]])
                launcher = int(tool("--device", "watch", "log").split()[-1])
            wait_for(lambda: not is_alive(launcher), "the device to stop with its owner")

    def test_a_neighbourhood_that_is_named_from_here_is_the_same_for_all_devices(self):
        with Device(programs=[]) as phone:
            phone.stop()
            phone.run("device", "start", "--manifests", phone.manifest_folder, "--until-exit-of", os.getpid(),
                      cwd=phone.scratch, environment={"QUOLM_ETHER": "lab"})
            settings = Path(f"/proc/{phone.launcher_process()}/environ").read_text().split("\0")
            self.assertIn(f"QUOLM_ETHER={phone.scratch}/lab", settings)

    def test_a_copy_that_runs_beside_its_original_is_told_so(self):
        with Device(programs=[]) as phone:
            copy = phone.scratch / "copy"
            shutil.copytree(phone.folder, copy, ignore=shutil.ignore_patterns("*.sock"))
            start = ("device", "start", copy, "--manifests", phone.manifest_folder, "--until-exit-of", os.getpid())
            self.assertIn(f"{phone.folder} runs too", phone.run(*start).stderr)
            phone.tool("stop", copy, "--now")
            for fact in ("device-id", "bluetooth-id", "bluetooth-address"):
                phone.tool("--device", copy, "unset", fact)
            self.assertEqual(phone.run(*start).stderr, "")
            phone.tool("stop", copy, "--now")

    def test_asking_makes_no_device_and_downloads_is_made_at_once(self):
        with Device(programs=[]) as phone:
            typo = phone.scratch / "tpyo"
            for words in ("get name", "facts", "prefs get", "contacts list", "lock-state", "account show", "log",
                          "start --manifests nowhere", "start --until-exit-of 99999999"):
                self.assertEqual(phone.run("device", "--device", typo, *words.split(), check=False).returncode, 1, words)
                self.assertFalse(typo.exists(), words)
            phone.run("device", "set", "downloads", "rel/../new/inbox", cwd=phone.scratch)
            self.assertEqual(phone.tool("get", "downloads"), f"{phone.scratch}/new/inbox")
            self.assertTrue((phone.scratch / "new/inbox").is_dir())
            impossible = phone.run("device", "set", "downloads", "/dev/null/in", check=False)
            self.assertEqual((impossible.returncode, impossible.stderr), (1, "device: /dev/null: File exists\n"))
            self.assertEqual(phone.tool("get", "downloads"), f"{phone.scratch}/new/inbox")
            leave = 'mkdir left && cd left && rmdir ../left && exec "$0" set downloads inbox'
            lost = phone.run("/bin/sh", "-c", leave, BIN_DIR / "device", check=False, cwd=phone.scratch)
            self.assertEqual((lost.returncode, lost.stderr), (1, "device: inbox: No such file or directory\n"))

    def test_a_folder_with_other_things_is_left_alone(self):
        with Device(programs=[]) as phone:
            precious = phone.scratch / "project/run"
            precious.parent.mkdir()
            precious.touch()
            self.assertIn("is not empty", phone.run("device", "start", precious.parent, check=False).stderr)
            self.assertEqual(list(precious.parent.iterdir()), [precious])

    def test_the_log_is_followed_across_a_rotation(self):
        with Device(programs=[]) as phone:
            follower = phone.spawn("device", "log", "--follow")
            follower.wait_for_output("The device has started")
            phone.stop()
            (phone.folder / "device.log").rename(phone.folder / "device.log.1")
            phone.start()
            follower.wait_for_output("The device has started", count=2)
            self.assertEqual(follower.output(), phone.log())


if __name__ == "__main__":
    unittest.main()
