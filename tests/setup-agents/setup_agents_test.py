"""A real phone among simulated things, with its cards held."""

import base64
import hashlib
import json
import plistlib
import signal
import unittest

from device import wait_for
from own_devices import SOURCE
from things import AmongThings

CONVEYD, COURIERD, PLINTHOS = "com.velmar.conveyd", "com.velmar.courierd", "com.velmar.plinthos"
PROGRAMS = [CONVEYD, COURIERD, PLINTHOS, "com.velmar.device", "com.velmar.notewaved", "com.velmar.wardend",
            "com.velmar.hotspot", "com.velmar.probe.entitled"]
SPEAKER_CARD, PAIRING_CARD = "R417SetupMainController", "ProximityPairingViewControllerProxy"
WATCH_TOPIC = "com.velmar.private.ferrix.sharing.paireddevice"


class SetupAgents(AmongThings):
    programs, facts = PROGRAMS, {"hold-cards": True}

    def cards(self):
        return json.loads(self.phone.tool("ui", "alerts", "--json"))

    def card(self, main_controller):
        """Waits for one card, and answers its user info."""
        (card,) = wait_for(self.cards, "a card")
        self.assertEqual(card["class"], main_controller)
        return card["userInfo"]

    def take_card(self, main_controller):
        user_info = self.card(main_controller)
        self.phone.tool("ui", "dismiss")
        return user_info

    def assert_nowhere(self, secret):
        data = secret.encode()
        for file in self.phone.scratch.rglob("*"):
            if file.is_file():
                for spelling in (data, data.hex().encode(), base64.b64encode(data)[:-4]):
                    self.assertNotIn(spelling, file.read_bytes(), file)

    def test_speakers_and_a_killed_daemon(self):
        self.phone.wait_for_log("Discovery started")
        self.assertIsNone(self.phone.process(PLINTHOS), "nothing was there to show")
        notices = self.phone.spawn("noteutil", "watch", "com.velmar.sharing.DeviceSetup")
        notices.wait_for_output("watching")
        self.simulate("speaker", "--name", "Kitchen", "--colour", 5)
        card = self.card(SPEAKER_CARD)
        self.assertEqual((len(card), card["name"], card["colorCode"], card["deviceActionType"]), (8, "Kitchen", 5, 11))

        self.simulate("speaker", "--name", "Hall")
        wait_for(lambda: "2 needSetup, 1 triggered" in self.phone.run("probe+", "state").stdout, "the second speaker")
        self.assertEqual(notices.output().count("DeviceSetup"), 1)
        self.phone.tool("ui", "dismiss")
        self.phone.wait_for_log("Ignoring proximity R417Setup with another")
        notices.wait_for_output("DeviceSetup", 2)
        self.assertEqual(self.cards(), [])

        self.phone.set_fact("screen", False)
        self.phone.wait_for_log("Discovery stop (shouldn't scan)")
        self.phone.set_fact("screen", True)
        before = self.card(SPEAKER_CARD)["sessionUUID"]
        self.phone.signal(CONVEYD, signal.SIGKILL)
        self.phone.wait_for_log("R417SetupUI: StartRemoteAlert", 3)
        wait_for(lambda: [card["userInfo"]["sessionUUID"] != before for card in self.cards()] == [True], "a new card")

    def test_each_word_raises_its_card(self):
        for word, main_controller in {
            "tvbui": "TelvaneSetupMainController", "r417ui": SPEAKER_CARD, "nfcui": "NFCTagReaderMainController",
            "dwlui": "DwelloraDeviceDetectedMainController", "ppui": "PINPairMainController",
            "pwui": "PasswordSharingViewControllerProxy", "rpui": "RepairMainController",
            "qraui": "QRASetupMainController", "wsui": "CuffinSetupViewControllerProxy",
            "quolmui": "QuolmSetupMainController", "ppair": PAIRING_CARD, "pstat": "ProximityStatusViewControllerProxy",
            "mismatch": "ProximityStatusViewControllerProxy", "dpick": "ProfileDevicePickerMainController",
        }.items():
            with self.subTest(word):
                self.phone.tool("ui", "test", word)
                self.take_card(main_controller)

    def test_earbuds(self):
        buds = self.simulate("earbuds", "--battery", "80,-79,50")
        self.assertEqual(buds.output(), "Earbuds: lid open, waiting to be paired.\n")
        card = self.take_card(PAIRING_CARD)
        self.assertEqual([card[f"batteryLevel{part}"] for part in ("Left", "Right", "Case")], [0.8, -0.79, 0.5])
        buds.type("close\n")
        self.phone.wait_for_log("Re-enable trigger on lid close")
        self.assertEqual(self.phone.log().count("Triggering proximity pairing"), 1)
        buds.type("open\n")
        self.take_card(PAIRING_CARD)

        self.simulate("earbuds", "--paired", "--name", "Own")
        self.assertEqual(len(self.take_card("ProximityStatusViewControllerProxy")), 15)
        wait_for(lambda: all(f"({part})" in self.phone.tool("power") for part in ("Left", "Right", "Case")), "batteries")

    def test_wifi_password(self):
        phone = self.phone = self.add("Phone", facts={**SOURCE, "name": "IEEE"})
        phone.stop()  # so that the contacts are there when it first hashes them
        phone.tool("contacts", "set", "sam", "--email", "sam@example.com")
        phone.tool("contacts", "set", "eve", "--email", "eve@example.com", "--blocked")
        phone.start()
        phone.wait_for_log("[daemon] Started", 2)
        phone.run("hotspot", "remember", "Cabin", input="open sesame")
        phone.run("hotspot", "remember", "Office", "--private", input="open barley")
        phone.run("hotspot", "password", input="password")
        phone.run("hotspot", "on")
        friend = self.add("Friend", environment={"QUOLM_ETHER": phone.environment["QUOLM_ETHER"]})
        friend.run("hotspot", "remember", "IEEE", input="password")
        wait_for(lambda: friend.run("hotspot", "join", "--network", "IEEE", check=False).returncode == 0, "the join")

        def ask(network, address):
            self.simulate("guest", "--wants", network, "--as", address, "--name", f"{address} for {network}", near="IEEE")

        ask("IEEE", "sam@example.com")
        card = self.take_card("PasswordSharingViewControllerProxy")
        key = hashlib.pbkdf2_hmac("sha1", b"password", b"IEEE", 4096, 32).hex()
        self.assertEqual((card["cid"], card["hs"], card["psk"]), ("sam", True, key))
        ask("Cabin", "sam@example.com")
        self.assertNotIn("psk", self.take_card("PasswordSharingViewControllerProxy"))

        ask("Cabin", "stranger@example.com")
        ask("Cabin", "eve@example.com")
        ask("Office", "sam@example.com")
        for line in "from non-contact peer", "from blocked-contact peer", 'Should share network "*": no':
            phone.wait_for_log(line)
        self.assertEqual(self.cards(), [])
        self.assert_nowhere(key)

    def test_payment_card(self):
        code = "7351-kumquat-9046"
        self.phone.wait_for_log("[SDPlazettaAgent] Activate")
        self.phone.run("device", "payment-card", "tap", input=code)
        self.phone.wait_for_log("### Look up valid account failed")
        self.assertEqual(self.cards(), [])
        self.phone.run("device", "payment-card", "issue", "Ada", input=code)
        self.phone.run("device", "payment-card", "tap", input=code)
        self.assertEqual(self.card("PlazettaActivationMainController"), {"activationCode": code})
        self.phone.run("device", "payment-card", "tap", input=code)
        self.phone.wait_for_log("Start UI failed: OSStatus -6721")
        self.assert_nowhere(code)

    def test_problems(self):
        speaker = self.add("Speaker", "audio-accessory")
        watcher = speaker.spawn("noteutil", "watch", "--notify", "com.velmar.sharing.problems")
        watcher.wait_for_output("watching")

        def becomes(state):
            wait_for(lambda: watcher.output().split()[-1] == f"state={state}", f"the problems {state:#x}")

        speaker.tool("set", "follow-up-items", '["x-wifi", "x-hw"]')
        becomes(0x111)
        speaker.tool("set", "follow-up-items", "[]")
        becomes(0x101)
        for casting, state in ((1, 0), (0, 0x101)):
            speaker.run("noteutil", "post", "--notify", "com.velmar.castelle.active", "--state", casting)
            becomes(state)
        speaker.tool("set", "follow-up-items", '["x-hw"]')
        holder = speaker.spawn("probe+", "hold", "com.velmar.sharing.PreventRepair")
        becomes(0)
        holder.kill()
        becomes(0x101)

    def test_watch(self):
        watch = self.add("Watch", "watch", {"lock-state": 0, "battery-level": 64},
                         {"QUOLM_ETHER": self.phone.environment["QUOLM_ETHER"]})
        self.phone.tool("pair", self.phone.folder, watch.folder, "--configure", 0)

        def shows(percent):
            wait_for(lambda: [line.split()[:2] for line in self.phone.tool("power").splitlines()[1:]]
                     == ([["Watch", f"{percent}%"]] if percent else []), f"the watch at {percent}")

        self.phone.wait_for_log("Paired watch lock state changed: 3")
        shows(64)
        self.phone.wait_for_log("Paired watch wrist state changed: On")
        watch.set_fact("wrist", "off")
        self.phone.wait_for_log("Paired watch wrist state changed: Off")

        for level in (0.5, 0.6):
            update = plistlib.dumps({"met": 4, "pis": True, "pcl": level, "pai": 7}, fmt=plistlib.FMT_BINARY)
            self.phone.run("air", "send", "Watch", "Phone", WATCH_TOPIC, 4, update.hex())
        self.phone.wait_for_log("Duping messages, not updating: 7")
        self.assertEqual([self.phone.log().count(f"power source SFPowerSource Watch, {percent}%") for percent in (50, 60)],
                         [1, 0])

        self.phone.run("air", "cut", "Phone", "Watch")
        self.phone.wait_for_log("Paired watch lock state changed: -1")
        shows(None)
        self.phone.run("air", "join")
        self.phone.wait_for_log("Paired watch lock state changed: 3", 2)
        shows(64)


if __name__ == "__main__":
    unittest.main()
