"""The keychain of real devices, through `device`."""

from device import wait_for

SECRET = "planted-9f3b-secret"


def attempt(device, *arguments, typed=""):
    """What `device ARGUMENTS` prints, or its complaint."""
    done = device.run("device", *arguments, input=typed + "\n", check=False)
    return done.stdout.rstrip("\n") if done.returncode == 0 else f"failed: {done.stderr}"


def read(device, service):
    return attempt(device, "keychain", "read", "--service", service, "--sync")


def check_sync(test, phone, desk):
    """Both run, with one account."""
    test.assertEqual(attempt(phone, "keychain", "add", "--service", "lax", "--sync", typed=SECRET), "")
    attempt(phone, "keychain", "add", "--service", "strict", "--sync", "Mail", "--when-unlocked", typed=SECRET)
    attempt(phone, "keychain", "add", "--service", "brief", "--sync", typed=SECRET)
    wait_for(lambda: all(read(desk, service) == SECRET for service in ("lax", "strict", "brief")), "the items")
    desk.tool("keychain", "delete", "--service", "brief", "--sync")
    wait_for(lambda: "-41001" in read(phone, "brief"), "the deletion")
    test.assertEqual(sorted(desk.tool("keychain", "list").splitlines()), sorted(phone.tool("keychain", "list").splitlines()))
    test.assertNotIn(SECRET, desk.tool("keychain", "list"))
