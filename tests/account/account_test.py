"""The real daemon, the real account server and `device account`, over loopback."""

import http.client
import ssl
import subprocess
import unittest

from accounts import PASSWORD, AccountServer, account_of, wait_until_all_good
from device import BIN_DIR, Device, wait_for

ANN, BOB = "ann@example.com", "bob@example.com"


class Accounts(unittest.TestCase):
    def setUp(self):
        self.server = self.enterContext(AccountServer())
        self.phone = self.enterContext(Device(programs=["com.velmar.conveyd", "com.velmar.courierd", "com.velmar.device"]))
        self.server.add(ANN, phones=["+1 555 010 0001"])

    def requests(self):
        return [line["request"] for line in self.server.requests()]

    def test_from_signed_out_to_all_good_and_over_restarts(self):
        self.assertEqual(account_of(self.phone)["Account state"], "User Not Signed In")
        with AccountServer() as other:
            untrusted = self.phone.run("device", "account", "sign-in", ANN, "--server", self.server.url, "--anchor",
                                       other.anchor, input=PASSWORD, check=False)
            self.assertIn("is it 20", untrusted.stderr)
        self.phone.tool("set", "account", ANN)  # which signs in with no server, and so stands in no server's way
        self.assertNotEqual(account_of(self.phone)["Account state"], "User Not Signed In")
        self.server.sign_in(self.phone, ANN)
        self.assertEqual(self.requests(),
                         ["signIn", "authenticate", "createCertificate", "fetchCertificate", "getMyInfo"])
        checked = subprocess.run(["openssl", "req", "-verify", "-noout"], input=self.server.requests()[2]["csr"],
                                 text=True, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
        self.assertIn("verify OK", checked.stdout)
        account = account_of(self.phone)
        self.assertEqual(account["Validated Phone Numbers"], "+15550100001")

        self.phone.tool("push", "com.velmar.krdsauthagent", "{}")
        wait_for(lambda: self.requests()[5:] == ["getMyInfo"], "the agent to look")
        wait_until_all_good(self.phone, ANN)

        self.server.stop()
        self.server.start()
        self.phone.wait_for_process("com.velmar.conveyd", other_than=self.phone.signal("com.velmar.conveyd", 9))
        wait_until_all_good(self.phone, ANN)
        self.assertEqual(account_of(self.phone)["Certificate Serial Number"], account["Certificate Serial Number"])
        self.assertEqual(self.requests(), [])

        refused = self.phone.run("device", "account", "sign-in", ANN, input="wrong", check=False)
        self.assertIn("does not accept", refused.stderr)
        for file in [*self.phone.folder.rglob("*"), *self.server.folder.rglob("*")]:
            if file.is_file():
                self.assertNotIn(PASSWORD.encode(), file.read_bytes(), file)
                self.assertNotIn(b"PRIVATE KEY", file.read_bytes(), file)

    def test_another_account_while_a_request_runs(self):
        self.server.add(BOB)
        self.server.script("fetchCertificate", wait_milliseconds=600_000)
        self.server.sign_in(self.phone, ANN, wait=False)
        wait_for(lambda: "fetchCertificate" in self.requests())
        self.assertEqual(self.phone.run("device", "account", "sign-in", BOB, input="wrong", check=False).returncode, 1)
        self.assertEqual(self.phone.tool("get", "account"), ANN)

        self.phone.tool("account", "sign-out")
        self.assertEqual(list((self.phone.folder / "Library/Keychain").iterdir()), [])
        self.phone.run("device", "account", "sign-in", BOB, "--now", input=PASSWORD)
        self.assertEqual(account_of(self.phone)["Account state"], "All Good")

        self.server.sign_in(self.phone, ANN)  # which names the same server once more
        self.assertEqual(account_of(self.phone)["Last Velmar ID To Sign Out"], BOB)

    def test_signing_in_again_ends_a_long_wait(self):
        def refusals():
            return self.phone.log().count("Server task failed with error")

        for _ in range(2):
            self.server.script("createCertificate", 503, {"nextSuggestedAttemptDelay": 86_400_000})
        self.server.sign_in(self.phone, ANN, wait=False)
        wait_for(lambda: refusals() >= 1)
        self.phone.signal("com.velmar.conveyd", 9)  # or the pass that follows each new account would end the wait
        wait_for(lambda: refusals() >= 2)
        self.phone.run("device", "account", "sign-in", ANN, input=PASSWORD)
        wait_until_all_good(self.phone, ANN)

    def test_a_new_password_and_a_moved_server_leave_all_else(self):
        self.server.tool("add", ANN, "--first-name", "Ann", "--email", "ann@work.example")
        self.server.sign_in(self.phone, ANN)
        before = account_of(self.phone)
        self.server.stop()
        self.server.port = 0
        self.server.start()
        self.server.add(ANN, ["ann@home.example"])
        self.server.sign_in(self.phone, ANN)
        after = account_of(self.phone)
        for label in "First Name", "Validated Phone Numbers", "Certificate Serial Number":
            self.assertEqual(after[label], before[label])
        for address in ANN, "ann@work.example", "ann@home.example":
            self.assertIn(address, after["Validated Email Addresses"])
        self.assertEqual((before["First Name"], before["Validated Phone Numbers"]), ("Ann", "+15550100001"))

        self.server.tool("add", ANN, "--phone", "")
        self.server.sign_in(self.phone, ANN)
        wait_for(lambda: account_of(self.phone)["Validated Phone Numbers"] == "(null)", "the number to go")
        with AccountServer() as other, self.assertRaisesRegex(AssertionError, "another server; sign out first"):
            other.add(ANN)
            other.sign_in(self.phone, ANN)

    def test_one_number_is_vouched_for_once_also_when_two_add_it_at_once(self):
        command = [BIN_DIR / "account-server", "add", self.server.folder]
        adding = [subprocess.Popen([*command, name, "--phone", "+15550100002"], text=True, stdin=subprocess.PIPE,
                                   stderr=subprocess.DEVNULL) for name in (BOB, "carl@example.com", "eve@example.com")]
        for process in adding:
            process.stdin.write(PASSWORD)
            process.stdin.close()
        self.assertEqual(sorted(process.wait() for process in adding), [0, 1, 1])

    def test_strangers_cannot_keep_the_servers_places(self):
        context = ssl.create_default_context(cafile=self.server.anchor)
        context.check_hostname = False
        for _ in range(130):
            stranger = http.client.HTTPSConnection("127.0.0.1", self.server.port, context=context)
            self.addCleanup(stranger.close)
            stranger.request("POST", "/getMyInfo", "{}")
            self.assertEqual(stranger.getresponse().status, 401)


if __name__ == "__main__":
    unittest.main()
