"""The real daemon, the real account server and `device account`, over loopback."""

import base64
import http.client
import json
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
        self.server.sign_in(self.phone, "Ann@Example.com", wait=False)
        wait_until_all_good(self.phone, ANN)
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
        refused = self.phone.run("device", "account", "sign-in", BOB, "--server", self.server.url, "--anchor",
                                 self.server.anchor, input="wrong", check=False)
        self.assertIn("does not accept", refused.stderr)
        self.assertEqual(self.phone.tool("get", "account"), ANN)

        self.phone.tool("account", "sign-out")
        self.assertEqual(list((self.phone.folder / "Library/Keychain").iterdir()), [])
        refused = self.phone.run("device", "account", "sign-in", BOB, input=PASSWORD, check=False)
        self.assertIn("--server", refused.stderr)  # the next owner's password may be for another one
        self.server.sign_in(self.phone, BOB)

        self.server.sign_in(self.phone, ANN)  # which names the same server once more
        self.assertEqual(account_of(self.phone)["Last Velmar ID To Sign Out"], BOB)

        self.assertIn(ANN, self.phone.tool("get", "account-emails"))
        self.phone.tool("unset", "account")
        self.assertEqual(self.phone.tool("get", "account-emails"), "[]")  # or the next owner would get what comes there
        self.phone.tool("set", "account", ANN)
        self.assertEqual(list((self.phone.folder / "Library/Keychain").iterdir()), [])
        refused = self.phone.run("device", "account", "sign-in", ANN, input=PASSWORD, check=False)
        self.assertIn("--server", refused.stderr)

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

    def test_one_number_is_vouched_for_once_also_when_two_add_it_at_once(self):
        command = [BIN_DIR / "account-server", "add", self.server.folder]
        adding = [subprocess.Popen([*command, name, "--phone", "+15550100002"], text=True, stdin=subprocess.PIPE,
                                   stderr=subprocess.DEVNULL) for name in (BOB, "carl@example.com", "eve@example.com")]
        for process in adding:
            process.stdin.write(PASSWORD)
            process.stdin.close()
        self.assertEqual(sorted(process.wait() for process in adding), [0, 1, 1])

    def ask(self, request, fields, headers={}):
        context = ssl.create_default_context(cafile=self.server.anchor)
        context.check_hostname = False
        connection = http.client.HTTPSConnection("127.0.0.1", self.server.port, context=context)
        self.addCleanup(connection.close)
        connection.request("POST", "/" + request, json.dumps(fields), headers)
        return connection.getresponse()

    def test_strangers_cannot_keep_the_servers_places(self):
        for _ in range(130):
            self.assertEqual(self.ask("getMyInfo", {}).status, 401)

    def test_the_log_turns_no_text_around(self):
        signed_in = json.load(self.ask("signIn", {"name": ANN, "password": PASSWORD}))
        service = "com.velmar.pnq.authagent.auth"
        answer = json.load(self.ask("authenticate", {**signed_in, "name": ANN, "service": service}))
        token = base64.b64encode(f"{answer['altQsId']}:{answer['tokens'][service]}".encode()).decode()
        command = ["openssl", "req", "-new", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-keyout",
                   "/dev/null", "-subj", "/CN=x"]
        csr = subprocess.run(command, capture_output=True, text=True, check=True).stdout
        self.assertEqual(self.ask("createCertificate", {"csr": "\u202e\u009b\n" + csr},
                                  {"X-Velmar-PNQ-Token": token}).status, 200)
        self.assertEqual(self.server.requests()[-1]["csr"], "  \n" + csr)


if __name__ == "__main__":
    unittest.main()
