"""conveyd as a real process under the launcher, seen through `probe` and `probe+`."""

import json
import os
import random
import signal
import struct
import unittest

from device import Device, is_alive, wait_for

CONVEYD = "com.velmar.conveyd"
CLIENT_SERVICE = "com.velmar.SharingServices"
PROGRAMS = [CONVEYD, "com.velmar.probe", "com.velmar.probe.entitled"]
PROX_CARDS = "com.velmar.sharing.PreventProxCards"
MISSING_ENTITLEMENT = "-6768"


def state(phone):
    """The lines "name: value" of the state dump. Features repeat some names of the monitor, whose lines come first."""
    lines = phone.run("probe+", "state").stdout.splitlines()
    return dict(line.split(": ", 1) for line in reversed(lines) if ": " in line)


def wait_for_state(phone, wanted):
    wait_for(lambda: wanted.items() <= state(phone).items(), f"the state {wanted}")


def descriptors(process):
    return len(os.listdir(f"/proc/{process}/fd"))


def daemon_log(phone):
    return [line for line in phone.log().splitlines() if line.split()[1:2] == ["conveyd"]]


def operation(function, **fields):
    return json.dumps({"Object": "Operation", "Function": function, **fields})


def browser(function, **fields):
    return json.dumps({"Object": "Browser", "Function": function, **fields})


def nested_message(depth):
    """A frame whose dictionary holds that many arrays inside each other."""
    message_frame, null, array, dictionary = b"\x01", b"\x00", b"\x0a", b"\x0b"
    one = struct.pack("<I", 1)
    frame = message_frame + bytes(16) + dictionary + one + one + b"k" + (array + one) * depth + null
    return struct.pack("<I", len(frame)) + frame


class ConveydTest(unittest.TestCase):
    def test_starts_dumps_and_ends(self):
        with Device(programs=PROGRAMS, facts={"lock-state": 1}) as phone:
            state(phone)  # answered from the main queue, so the start has been announced
            first = phone.wait_for_process(CONVEYD)
            self.assertIn("Starting Up...", daemon_log(phone)[0])
            watcher = phone.spawn("probe", "wait-started")
            watcher.wait_for_output("waiting")

            os.kill(first, signal.SIGRTMIN + 1)
            phone.wait_for_log("Capabilities:", 2)
            self.assertEqual(phone.process(CONVEYD), first)

            os.kill(first, signal.SIGTERM)
            wait_for(lambda: not is_alive(first), "the end of conveyd")
            phone.run("probe", "ping")  # it may come before the new process listens
            watcher.wait_for_output("served")
            self.assertEqual(watcher.output().split(), ["waiting", "started", "served"])
            self.assertNotEqual(phone.process(CONVEYD), first)
            self.assertRegex(phone.log(), f"{CONVEYD}.* status 0")

    def test_every_request_needs_its_entitlement(self):
        with Device(programs=PROGRAMS) as phone:
            requests = phone.run("probe", "list").stdout.split()
            self.assertIn("requestWithInfo", requests)
            for request in requests:
                with self.subTest(request):
                    answer = phone.run("probe", "request", request).stdout.strip()
                    self.assertIn(answer, [MISSING_ENTITLEMENT, "one-way"])
                    self.assertNotEqual(phone.run("probe+", "request", request).stdout.strip(), MISSING_ENTITLEMENT)
            self.assertEqual(phone.log().count(f"for ActivateAssertion: {MISSING_ENTITLEMENT}"), 1)
            self.assertNotIn("unknown request", phone.log())

    def test_switches(self):
        cases = [(True, "yes", "yes"), (False, "no", "no"), ("1", "yes", "yes"), ("0", "no", "no"), ("yes", "no", "no"),
                 (1, "yes", "no"), (0, "yes", "no"), (None, "yes", "no")]
        with Device(programs=PROGRAMS) as phone:
            phone.wait_for_log("[daemon] Started")
            changes = 0

            def store(key, value, managed=False):
                nonlocal changes
                if value is None:
                    phone.tool("prefs", "remove", key)
                else:
                    phone.set_preference(key, value, managed=managed)
                changes += 1
                phone.wait_for_log("Prefs changed", changes)

            def store_and_read(value):
                for key in ["EnableBlockZip", "ShowThisComputer"]:
                    store(key, value)
                shown = state(phone)
                return shown["EnableBlockZip"], shown["ShowThisComputer"]

            for value, *wanted in cases:
                self.assertEqual(store_and_read(value), tuple(wanted), repr(value))
            store("EnableBlockZip", False, managed=True)
            store("ShowThisComputer", True, managed=True)
            for value in [True, False, None]:
                self.assertEqual(store_and_read(value), ("no", "yes"), repr(value))
            self.assertEqual(phone.log().count("Prefs changed"), changes)

    def test_killed_clients_release_their_assertions(self):
        with Device(programs=PROGRAMS) as phone:
            phone.wait_for_log("[daemon] Started")
            daemon = phone.wait_for_process(CONVEYD)
            before = descriptors(daemon)
            holders = [phone.spawn("probe+", "hold", PROX_CARDS) for _ in range(2)]
            for holder in holders:
                holder.wait_for_output("holding")

            for count, suppressed in [(2, "yes"), (1, "yes"), (0, "no")]:
                if count < len(holders):
                    holders[count].kill()
                wait_for_state(phone, {f"Assertion {PROX_CARDS}": str(count), "Prox cards suppressed": suppressed,
                                       "Clients": str(count + 1)})  # one is the client that asks
            wait_for(lambda: descriptors(daemon) <= before, "the descriptors to be closed")

    def test_nonsense_on_the_legacy_endpoint(self):
        logged = [
            ([json.dumps({"Object": "Operation"})], "handleOperationMessage functionName is NULL"),
            ([operation("Create")], "kSharingOperationCreate kind is NULL"),
            ([operation("Create", Operation="unknown")], "kSharingOperationCreate operation is NULL"),
            ([browser("Create", Kind="Network", Node="root"), operation("Resume")], "the connection has no operation"),
            ([operation("Create", Kind="Status"), browser("OpenNode")], "the connection has no browser"),
            ([operation("Create", Kind="Sender"), operation("SetProperty", Name=[1], Value=1)], "name is NULL"),
        ]
        with Device(programs=PROGRAMS) as phone:
            phone.spawn("probe+", "hold", PROX_CARDS).wait_for_output("holding")
            daemon = phone.wait_for_process(CONVEYD)

            for messages, text in logged:
                phone.run("probe", "legacy", *messages)
                phone.wait_for_log(text)

            printed = phone.run("probe", "legacy", operation("Create", Kind="Nonsense"), operation("Resume")).stdout
            event = json.loads(printed.splitlines()[0])
            error = event["Results"]["Error"]
            self.assertEqual((event["Events"], error["Domain"], error["Code"]), (10, "POSIX", 22))

            # Shallow nesting is read, which shows that the deep one is refused for its depth alone.
            unknown_objects = phone.log().count("unknown object")
            file = phone.scratch / "raw"
            for data in [nested_message(10), nested_message(10_000), random.Random(1).randbytes(1 << 20)]:
                file.write_bytes(data)
                for service in [CONVEYD, CLIENT_SERVICE]:
                    phone.run("probe", "raw", service, file)
            wait_for_state(phone, {"Legacy clients": "0", "Clients": "2", f"Assertion {PROX_CARDS}": "1"})
            self.assertEqual(phone.log().count("unknown object"), unknown_objects + 1)
            self.assertEqual(phone.process(CONVEYD), daemon)

    def test_first_unlock_and_language(self):
        with Device(programs=PROGRAMS, facts={"lock-state": 1}) as phone:
            wait_for_state(phone, {"Key bag state": "1", "Unlocked once": "no"})
            for name, number in [("unlocked", "0"), ("locked", "1")]:
                phone.tool("lock-state", name)
                wait_for_state(phone, {"Key bag state": number, "Unlocked once": "yes"})

            second = phone.wait_for_process(CONVEYD, other_than=phone.signal(CONVEYD))
            self.assertEqual(state(phone)["Unlocked once"], "yes")
            self.assertEqual(phone.log().count("First unlock"), 1)

            phone.set_fact("language", "de")
            phone.wait_for_process(CONVEYD, other_than=second)
            phone.run("probe", "ping")
            self.assertEqual(sum(CONVEYD in line and "status 0" in line for line in phone.log().splitlines()), 2)

    def test_passing_clients_leave_nothing_behind(self):
        with Device(programs=PROGRAMS) as phone:
            phone.wait_for_log("[daemon] Started")
            daemon = phone.wait_for_process(CONVEYD)
            phone.run("probe+", "churn", 50)
            before = descriptors(daemon)
            phone.run("probe+", "churn", 450)
            wait_for_state(phone, {"Legacy clients": "0", "Clients": "1", f"Assertion {PROX_CARDS}": "0"})
            wait_for(lambda: descriptors(daemon) <= before, "the descriptors to be closed")


if __name__ == "__main__":
    unittest.main()
