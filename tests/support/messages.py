"""Device messages between real devices: `Device(name, PROGRAMS, [LISTENER], facts={"account": ...})`."""

import contextlib
import os
import re
import shutil
import signal
import sqlite3
import tempfile
from pathlib import Path

import ether
from device import hold, wait_for

TOPIC = "com.velmar.probe"
PROGRAMS = ["com.velmar.courierd", "com.velmar.device", "com.velmar.probe"]

# The topic's program: a message starts it, and it prints into the device's output.
LISTENER = {"Identifier": "com.velmar.probe.woken", "Program": "probe", "Arguments": ["listen", TOPIC],
            "NotifyNames": [f"com.velmar.courier.message.{TOPIC}"], "Entitlements": {"com.velmar.courier.topics": [TOPIC]}}


def name_of(device):
    return device.tool("get", "name")


def listed(device):
    return device.run("probe", "devices", TOPIC).stdout


def wait_until_listed(device, peer):
    wait_for(lambda: peer.tool("get", "device-id") in listed(device), "the peer in the list")


def stored_messages(folder):
    """How many wait in the store of the neighbourhood of that folder. etherd has it locked, so this counts in a copy."""
    with tempfile.TemporaryDirectory() as copy:
        etherd = hold(ether.process(Path(folder)))
        try:
            for file in Path(folder, "state").glob("messages.sqlite*"):
                shutil.copy(file, copy)
        finally:
            os.kill(etherd, signal.SIGCONT)
        with contextlib.closing(sqlite3.connect(Path(copy, "messages.sqlite"))) as store:
            return store.execute("SELECT count(*) FROM payloads").fetchone()[0]


def wait_until_stored(sender, count):
    wait_for(lambda: stored_messages(sender.environment["QUOLM_ETHER"]) == count, f"{count} stored messages")


def check_waiting(test, sender, receiver, meanwhile=lambda: None):
    """Two own devices, the receiver with LISTENER. It is stopped, and gets 100 messages when it starts again."""
    wait_until_listed(sender, receiver)
    receiver.stop()
    wait_for(lambda: "connected" not in listed(sender), "the receiver's end")
    sending = sender.spawn("probe", "send", TOPIC, name_of(receiver), "number", "--count", 100)
    sending.wait_for_output("accepted 100")
    wait_until_stored(sender, 100)
    meanwhile()
    receiver.start()

    test.assertEqual(sending.finish(), 0, sending.output())
    test.assertEqual(sending.output().count(" sent\n"), 100)
    wait_for(lambda: "number 100 " in receiver.output(), "the last message")
    test.assertEqual(re.findall(r"from (.*): type 1 number (\d+) \[.*, from storage\]", receiver.output()),
                     [(name_of(sender), str(number)) for number in range(1, 101)])
