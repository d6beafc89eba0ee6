"""Real devices of one account, for hand-over and the hotspot."""

from device import Device, wait_for

CONVEYD = "com.velmar.conveyd"
PROGRAMS = [CONVEYD, "com.velmar.courierd", "com.velmar.device", "com.velmar.handover", "com.velmar.hotspot"]
KIM = {"account": "kim@example.com"}
SOURCE = {"sim": "ready", "cellular-data": True, "cellular-status": {"Indicator": 7, "SignalStrength": 3}}


def device_near(other, name, facts, programs=PROGRAMS, environment=None, **options):
    """One more device in the neighbourhood of `other`, or with None the first."""
    shared = {"QUOLM_ETHER": other.environment["QUOLM_ETHER"]} if other else {}
    return Device(name, programs, facts={"name": name, **facts}, environment={**shared, **(environment or {})}, **options)


def wait_until_acquainted(*devices):
    for device in devices:
        others = [other.folder.name for other in devices if other is not device]

        def sees_all():
            listed = device.tool("nearby")
            return all(name in listed for name in others)
        wait_for(sees_all, "the account's other devices")
