"""Device messages between real devices: `Device(name, PROGRAMS, [LISTENER], facts={"account": ...})`."""

import contextlib
import re
import sqlite3
from pathlib import Path

from device import wait_for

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


def wait_until_stored(sender, count):
    """Until so many messages wait in the neighbourhood's store."""
    store = Path(sender.environment["QUOLM_ETHER"]) / "state/messages.sqlite"
    with contextlib.closing(sqlite3.connect(store)) as messages:
        wait_for(lambda: messages.execute("SELECT count(*) FROM payloads").fetchone() == (count,), f"{count} stored messages")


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
