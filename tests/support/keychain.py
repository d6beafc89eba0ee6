"""The keychain of real devices, through `device`."""

from device import wait_for

SECRET = "planted-9f3b-secret"


def attempt(device, *arguments, typed=""):
    """What `device ARGUMENTS` prints, or its complaint."""
    done = device.run("device", *arguments, input=typed + "\n", check=False)
    return done.stdout.rstrip("\n") if done.returncode == 0 else f"failed: {done.stderr}"


def read(device, service):
    return attempt(device, "keychain", "read", "--service", service)


def check_sync(test, phone, desk):
    """Both run, with one account."""
    test.assertEqual(attempt(phone, "keychain", "add", "--service", "lax", "--sync", typed=SECRET), "")
    attempt(phone, "keychain", "add", "--service", "strict", "--sync", "Mail", "--when-unlocked", typed=SECRET)
    attempt(phone, "keychain", "add", "--service", "brief", "--sync", typed=SECRET)
    wait_for(lambda: all(read(desk, service) == SECRET for service in ("lax", "strict", "brief")), "the items")
    desk.tool("keychain", "delete", "--service", "brief")
    wait_for(lambda: "-41001" in read(phone, "brief"), "the deletion")
    test.assertEqual(sorted(desk.tool("keychain", "list").splitlines()), sorted(phone.tool("keychain", "list").splitlines()))
    test.assertNotIn(SECRET, desk.tool("keychain", "list"))


def check_locking(test, phone, desk):
    """After check_sync. Locks and restarts `desk`, and leaves it unlocked."""
    attempt(desk, "passcode", typed="1234")
    desk.tool("lock")
    test.assertEqual(read(desk, "lax"), SECRET)
    test.assertIn("-41002", read(desk, "strict"))
    desk.stop()
    desk.start()
    test.assertIn("-41002", read(desk, "lax"))
    test.assertIn("-41002", attempt(desk, "keychain", "add", "--service", "new", typed="x"))
    test.assertEqual(len(desk.tool("keychain", "list").splitlines()), 2)
    desk.tool("keychain", "delete", "--service", "lax", "--sync")

    for wrong in ("4321", ""):
        test.assertIn("failed", attempt(desk, "unlock", typed=wrong))
    test.assertEqual((desk.tool("lock-state"), desk.tool("get", "ui-locked")), ("locked-since-boot", "yes"))
    test.assertEqual(read(phone, "lax"), SECRET)
    test.assertEqual(attempt(desk, "unlock", typed="1234"), "")
    test.assertEqual(read(desk, "strict"), SECRET)
    wait_for(lambda: "-41001" in read(phone, "lax"), "the deletion that has waited for the unlock")
