"""The cards for a payment card, tags, a new watch and a message, with real programs."""

import json
import signal
import unittest

from cards import CARDSTAGE, CardTest
from device import wait_for


class SmallCards(CardTest):
    def read_tags(self, *options):
        """conveyd hears of the last card's end a moment after the screen, and refuses until then."""
        def started():
            reader = self.phone.spawn("device", "nfc", "read", *options)
            reader.wait_for_output("\n")
            return "another card is up" not in reader.output() and reader

        reader = wait_for(started, "the sheet")
        self.assertIn("Ready for tags", reader.output())
        return reader

    def test_a_payment_card_is_activated(self):
        code = "K7Q2-planted-code"
        self.phone.run("device", "payment-card", "issue", "Ada Lovelace", input=code + "\n")
        self.phone.wait_for_log("[SDPlazettaAgent] Activate")
        self.phone.run("device", "payment-card", "tap", input=code + "\n")
        self.tap("Activate")
        self.wait_until_shown("page Done")
        log = self.phone.log()
        self.assertLess(log.index("last frame rendered"), log.index("Done ViewWillAppear"))
        self.assertEqual(json.loads(self.phone.tool("get", "payment-accounts"))[0]["cards"][0]["state"], 2)
        self.tap("Done")
        self.wait_until_no_card()
        self.phone.wait_for_log("wallet://credit/locationRequest")
        self.assert_nowhere(code)

    def test_tags_are_read_while_the_sheet_is_up(self):
        self.phone.tool("nfc", "tag", "too early")
        reader = self.read_tags("--purpose", "Check your ticket.")
        self.wait_until_shown("Check your ticket.")
        self.assertIn("another card is up", self.phone.run("device", "nfc", "read", check=False).stderr)
        for text in "seat 14", "seat 15":
            self.phone.tool("nfc", "tag", text)
        reader.wait_for_output("seat 15")
        self.tap("Done")
        self.assertEqual(reader.finish(), 0)
        self.assertEqual(reader.output().splitlines()[1:], ['tag "seat 14"', 'tag "seat 15"'])
        self.wait_until_no_card()

        reader = self.read_tags("--once")
        self.phone.tool("nfc", "tag", "seat 16")
        self.assertEqual(reader.finish(), 0)
        self.wait_until_no_card()

        self.read_tags().kill()
        self.wait_until_no_card()

        reader = self.read_tags()
        reader.send_signal(signal.SIGINT)
        self.assertEqual(reader.finish(), 0)
        self.wait_until_no_card()

        reader = self.read_tags()
        self.phone.signal(CARDSTAGE, signal.SIGKILL)
        self.assertEqual(reader.finish(), 1)
        self.assertIn("the sheet was lost", reader.output())

    def test_the_watch_app_is_restored_and_opened_once(self):
        self.phone.tool("app", "remove", "com.velmar.Zuzuza")
        self.simulate("new-watch")
        self.tap("Pair")
        wait_for(lambda: "watchsetup:" in self.phone.tool("app", "opened"), "the Watch app")
        self.assertEqual(json.loads(self.ui("alerts", "--json")), [])
        self.assertIn("Restored Watch app", self.phone.log())
        self.assertEqual(self.phone.tool("app", "opened").count("watchsetup://?action=StartPairing"), 1)

    def test_the_composer_lists_recipients_and_files(self):
        file = self.phone.folder / "Packing list.txt"
        file.write_text("boots")
        items = json.dumps({file.as_uri(): "", "https://maps.example/cabin": ""})
        self.ui("show", "MessageComposeViewController", "Recipient=Ada, Bo", f"ItemURLsToData:json={items}")
        self.wait_until_shown("To: Ada, Bo")
        for name in "Packing list.txt", "maps.example":
            self.assertIn(name, self.ui("look"))
        self.tap("Send")
        self.wait_until_no_card()
        self.assertIn("Send to 2 recipients with 2 attachments", self.phone.log())


if __name__ == "__main__":
    unittest.main()
