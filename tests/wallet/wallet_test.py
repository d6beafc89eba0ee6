"""The wallet, with the real programs."""

import contextlib
import hashlib
import http.server
import json
import plistlib
import re
import signal
import sqlite3
import struct
import threading
import time
import unittest
import zlib
from pathlib import Path

from device import Device, wait_for
from isolation import enter_own_network

APP = "com.velmar.Ticketra"
PROGRAMS = [APP, "com.velmar.Tallynote", "com.velmar.plinthos", "com.velmar.device", "com.velmar.wardend"]
DOCUMENT = Path(__file__).resolve().parents[2] / "docs/inside/wallet-links.md"
YES, NO = "Yes, that was me", "No, report a problem"


class Wallet(unittest.TestCase):
    def start(self, name="phone", programs=PROGRAMS, **facts):
        facts = {key.replace("_", "-"): value for key, value in facts.items()}
        self.phone = self.enterContext(Device(name, programs=programs, facts={"name": name, **facts}))
        self.tool = self.phone.tool
        return self.phone

    def pages(self):
        return json.loads(self.tool("ui", "look", "--json"))["pages"]

    def see(self, page, text=None):
        """Waits until that page is within reach and shows the text, and answers it."""
        def found():
            return next((each for each in self.pages() if each["page"] == page and not each["covered"]
                         and (text is None or text in each["texts"])), None)
        return wait_for(found, f"the page {page} with {text!r}")

    def add_card(self, *words):
        return self.tool("wallet", "add-card", *words).rpartition("/")[2]

    def put_pass(self, text):
        """Before the app's start. Answers the pass's identifier."""
        (folder := self.phone.folder / "Library/Passes").mkdir(parents=True, exist_ok=True)
        (folder / f"{(name := hashlib.sha256(text.encode()).hexdigest())}.json").write_text(text)
        return name

    def pay_json(self, card, **fields):
        (file := self.phone.scratch / "payment.json").write_text(json.dumps(fields))
        return self.phone.run("device", "wallet", "pay", card, "--json", file, check=False)

    def open_newest(self):
        self.tool("ui", "open", json.loads(self.tool("ui", "notifications", "--json"))[-1]["number"])

    def query(self, statement):
        with contextlib.closing(sqlite3.connect(self.phone.folder / "Library/Wallet/Payments.sqlite")) as database:
            return database.execute(statement).fetchall()

    def kill_app(self):
        process = self.phone.signal(APP, signal.SIGKILL)
        wait_for(lambda: re.search(rf"{APP} +not running", self.tool("app", "list")))
        return process

    def test_a_beamed_pass_comes_to_the_front(self):
        desk, phone = self.start("Desk", None), self.start("Phone", None)
        receiver = phone.spawn("beam", "receive", "--yes")
        receiver.wait_for_output("Press Ctrl-C to end.")

        def beam(description, **more):
            (file := desk.scratch / "a.pass").write_text(json.dumps({"description": description, **more}))
            desk.run("beam", "send", file, "--to", "Phone")
            self.see("Pass", description)

        beam("Concert")
        time.sleep(1)
        self.assertEqual(self.pages()[0]["texts"], ["Concert"])
        beam("<b>Credit</b>", type=1, kind="credit", balance="9")
        self.tool("ui", "home")
        beam("Concert")
        self.assertEqual(re.findall(r"(.*)  carrelet://", self.tool("wallet", "list")).count("Concert (pass)"), 1)
        self.tool("open", "wallet://credit")
        self.see("Start", "<b>Credit</b>")

    def test_the_links_of_the_document(self):
        phone = self.start()
        words = {"PASS": self.put_pass('{"description": "Ferry"}'), "CARD": self.add_card("Everyday")}
        self.add_card("Cash", "--kind", "peer")
        self.pay_json("Everyday", identifier="T1", serviceIdentifier="S1", amount="42", merchant="Corner Shop")
        self.tool("ui", "dismiss", "--notification", 1)
        examples = re.findall(r'^\| `((?:wallet|carrelet)://\S+)` \| "([^"]+)"', DOCUMENT.read_text(), re.MULTILINE)
        self.assertGreater(len(examples), 25)
        self.tool("open", APP)
        phone.wait_for_log("The region is")
        lines = phone.log().count("[wallet]")
        for link, title in examples:
            with self.subTest(link):
                self.tool("open", re.sub("PASS|CARD", lambda word: words[word[0]], link))
                wait_for(lambda: self.pages()[0]["texts"][:1] == [title], title, limit=20)
        self.assertEqual(phone.log().count("[wallet]"), lines)

        self.pay_json("Cash")
        self.tool("app", "settings", APP)
        self.see("PassDetails", "Cash")
        self.assertEqual(self.tool("app", "shortcut", APP, "open-pass", f"pass={words['PASS']}"), "handled")
        self.see("Pass", "Ferry")
        self.tool("app", "activity", APP, "com.velmar.wallet.pass-list")
        self.see("Start")
        self.assertEqual(self.tool("app", "fetch", APP), "new data")

        self.tool("lock")
        for name in "abc":
            self.tool("open", f"wallet://nowhere-{name}")
        self.assertNotIn("didn't understand", phone.log())
        self.tool("unlock")
        phone.wait_for_log("nowhere-c")
        self.assertEqual(re.findall(r"didn't understand URL wallet://nowhere-(\w)", phone.log()), list("abc"))

    def test_location_is_asked_for_again_after_a_card_was_activated(self):
        self.start(location_authorization="not-determined")
        self.add_card("Everyday")
        self.tool("open", APP)
        self.tool("ui", "look", "--wait", "Let the wallet use your location?")
        self.tool("ui", "tap", "Allow While in Use")
        wait_for(lambda: self.tool("get", "location-authorization") == "when-in-use")
        self.phone.set_fact("payment-accounts", [{"feature": 2, "state": 1, "cards": [{"state": 2}]}])
        self.tool("open", "wallet://credit/locationRequest")
        self.see("Pass", "Everyday")
        self.tool("ui", "home")
        self.tool("open", APP)
        self.tool("ui", "look", "--wait", "Let the wallet always use your location?")
        self.tool("ui", "tap", "Always Allow")
        wait_for(lambda: self.tool("get", "location-authorization") == "always")

    def test_the_fraud_question_on_a_locked_device(self):
        phone = self.start()
        self.add_card("Everyday")
        phone.run("device", "passcode", input="4711\n")
        self.tool("lock")
        self.tool("wallet", "pay", "Everyday", "42.00", "--merchant", "Corner Shop", "--ask")
        [(first,)] = self.query("SELECT id FROM transactions")
        self.open_newest()
        texts = self.see("TransactionNotification", "Corner Shop")["texts"]
        self.assertRegex("|".join(texts), r"^\$42\.00\|Everyday\|Corner Shop\|\w+ \d+, \d{4} at \d+:\d\d")
        self.pay_json("Everyday", amount="7", questions=[{"type": 2, "allowedAnswers": ["yes", "no"]}])
        self.assertEqual(self.see("TransactionNotification")["texts"], texts)
        self.assertIn([YES, NO], [page["buttons"] for page in self.pages()])
        self.tool("ui", "tap", YES)
        self.assertEqual(self.query("SELECT * FROM answers"), [])
        self.tool("ui", "type", "4711")
        self.tool("ui", "tap", "Unlock")
        self.assertEqual(wait_for(lambda: self.query("SELECT * FROM answers")), [(first, 1, "yes")])
        self.assertRegex(self.tool("wallet", "list"), r"question 2: not answered\n.*Corner Shop.*\n +question 1: yes")

        phone.set_fact("payment-service", "failing")
        self.open_newest()
        self.see("TransactionNotification", "$7.00")
        self.tool("ui", "tap", YES)
        self.see("Transaction", "$7.00")
        self.assertEqual(len(self.query("SELECT * FROM answers")), 1)

    def test_a_balance_shows_at_once_and_a_payment_is_whole_or_absent(self):
        phone = self.start()
        self.add_card("Cash", "--kind", "peer", "--balance", "100")
        self.tool("wallet", "pay", "Cash", "0.10", "--merchant", "Ann")
        self.open_newest()
        self.see("TransactionNotification", "Balance: $99.90")
        began = time.monotonic()
        self.tool("wallet", "pay", "Cash", "0.20", "--merchant", "Bob")
        takes = time.monotonic() - began
        self.assertIn("Ann", self.see("TransactionNotification", "Balance: $99.70")["texts"])

        for fields in {"amount": 1.5}, {"amount": "1000"}, {"questions": [{"kind": 1}]}, {"date": "today"}:
            self.assertEqual(self.pay_json("Cash", **fields).returncode, 1, fields)
        for step in range(12):
            tool = phone.spawn("device", "wallet", "pay", "Cash", "1", "--merchant", "Kiosk")
            time.sleep(takes * step / 10)
            tool.kill()
            tool.wait()
        [(count,)] = self.query("SELECT count(*) - 2 FROM transactions")
        self.assertEqual(self.query("SELECT balance FROM passes"), [(f"{99 - count}.70",)])

        self.pay_json("Cash", type=1, amount="5", merchant="Ann")
        for listing in ("wallet", "list"), ("ui", "notifications"):
            self.assertIn("+5.00 USD at Ann", self.tool(*listing))

    def test_what_the_app_holds_and_what_it_restores(self):
        phone = self.start(face_recognition=True)
        ferry = self.put_pass('{"description": "Ferry"}')
        self.put_pass('{"description": "Cut sho')
        self.add_card("Everyday")
        self.tool("open", APP)
        phone.wait_for_log("suppression is taken")
        self.tool("ui", "side-button")
        self.see("Screen", "Pay with this card")
        self.tool("open", f"wallet://pass/{ferry}/details")
        self.see("PassDetails")
        self.tool("ui", "side-button")
        self.assertEqual(self.pages()[0]["page"], "PassDetails")

        process = self.kill_app()
        phone.wait_for_log(f"Button 2 is released by process {process}")
        phone.wait_for_log(f"suppression is released by process {process}")
        self.tool("open", APP)
        self.assertIn("Everyday", self.see("Start", "Ferry")["texts"])
        self.tool("ui", "tap", "Ferry")
        self.tool("ui", "home")
        phone.wait_for_log("Button 2 is released", 2)
        self.tool("ui", "side-button")
        phone.wait_for_log("Nobody consumes the double press")

        state = phone.folder / "Library/Apps" / APP / "State.plist"
        saved = state.read_bytes()
        for content, page in (saved, "Pass"), (saved[:-5], "Start"), (
                plistlib.dumps({**plistlib.loads(saved), "archiveVersion": 1}), "Start"):
            self.kill_app()
            state.write_bytes(content)
            self.tool("open", APP)
            self.see(page, "Ferry")

    def test_the_performance_tests(self):
        phone = self.start()
        self.put_pass('{"description": "Ferry"}')
        refused = phone.run("device", "app", "test", APP, "deletePassFromLibrary", check=False)
        self.assertEqual((refused.returncode, "internal-build" in refused.stderr), (1, True))
        phone.set_fact("internal-build", True)
        self.assertEqual(phone.run("device", "app", "test", APP, "presentEditPassesWithCompletion", check=False).returncode, 1)
        self.assertIn("Ferry", self.tool("wallet", "list"))
        for name in ("scrollCardList", "selectCard", "getPassesFromLibrary", "loadGroupsSynchronously",
                     "presentEditPassesList", "scrollEditPassesList", "selectInEditPassesList", "deletePassFromLibrary",
                     "deleteInEditPassesList"):
            self.assertEqual(self.tool("app", "test", APP, name), "started\nfinished")
        self.assertEqual(self.tool("wallet", "list"), "The wallet is empty.")

    def test_pictures_come_once_and_bad_ones_not_at_all(self):
        server = self.enterContext(http.server.ThreadingHTTPServer(("127.0.0.1", 0), Pictures))
        server.asked = []
        threading.Thread(target=server.serve_forever, daemon=True).start()
        self.addCleanup(server.shutdown)
        web = f"http://127.0.0.1:{server.server_port}/"
        good = {"name": "Good", **{f"{key}ImageUrl": web + key for key in ("thumbnail", "digitalCard", "logo")},
                "provisioningMethods": {"readerMode": {"animation": {"plasticCardImages": [{"2x": web + "plastic"}]}}}}
        bad = [{"name": name, "thumbnailImageUrl": web + name} for name in ("304", "404", "text", "huge", "endless")]
        phone = self.start(payment_products=[good, *bad, {"name": "File", "thumbnailImageUrl": "file:///etc/hostname"}])

        def pictures(page):
            return json.dumps(self.see(page)["elements"]).count('"data"')

        for visit in 1, 2:
            self.tool("open", "wallet://payment-setup")
            for line, count in (("http status 304", 1), ("http status 404", 1), ("Failed to download card image", 2),
                                ("Could not parse card image", 4)):
                phone.wait_for_log(line, count * visit)
            wait_for(lambda: pictures("Setup") == 1)
            self.tool("ui", "tap", "Good")
            wait_for(lambda: pictures("Product") == 3)
        self.assertEqual(sorted(name for name in server.asked if name not in [each["name"] for each in bad]),
                         ["digitalCard", "logo", "plastic", "thumbnail"])


def png(width, height, rows):
    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0)) +
            chunk(b"IDAT", zlib.compress(rows)) + chunk(b"IEND", b""))


class Pictures(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        self.server.asked.append(name := self.path[1:])
        self.send_response(int(name) if name.isdigit() else 200)
        self.end_headers()
        with contextlib.suppress(OSError):
            while name == "endless":
                self.wfile.write(bytes(1 << 16))
            bodies = {"304": b"", "text": b"Hello", "huge": png(30_000, 30_000, bytes(1000))}
            self.wfile.write(bodies.get(name, png(16, 10, (b"\0" + b"\x30\x70\xd0" * 16) * 10)))

    def log_message(self, *_):
        pass


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
