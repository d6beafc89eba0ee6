"""A device's window under Xvfb, and what a screen reader finds in it. Both are for a TestCase with `self.phone`."""

import os
import subprocess
import tempfile

from device import LIMIT, wait_for


def role_of(item):
    """What older libraries call a push button, newer ones call a button."""
    return item.getRoleName().removeprefix("push ")


class Window:
    def start_server(self, *command, **options):
        server = self.enterContext(subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True, **options))
        self.addCleanup(server.terminate)
        return server

    def start_display(self):
        return ":" + self.start_server("Xvfb", "-displayfd", "1", "-screen", "0", "1000x900x24", "-noreset").stdout.readline().strip()

    def xdotool(self, *arguments):
        return subprocess.run(["xdotool", *map(str, arguments)], env=self.phone.environment, capture_output=True, text=True,
                              timeout=LIMIT).stdout.strip()

    def find_window(self):
        return self.xdotool("search", "--onlyvisible", "--name", f"^{self.phone.tool('get', 'name')}$")

    def focus_window(self):
        self.window = wait_for(self.find_window, "the window")
        self.xdotool("windowfocus", "--sync", self.window)

    def repeat_until_logged(self, text, *command):
        """For input that may come before the window has caught up with the screen, and does no harm twice."""
        def logged():
            self.xdotool(*command, "sleep", 0.5)
            return text in self.phone.log()

        wait_for(logged, f"{text!r} in the log")

    def catch_up(self):
        """A picture is drawn after all earlier changes have reached the window."""
        self.phone.tool("ui", "picture", self.phone.scratch / "now.png")

    def press(self, *keys):
        self.catch_up()
        self.xdotool("key", *keys)

    def press_button(self):
        """The one that has the focus by itself, or since Tab."""
        self.press("shift+Tab", "Tab", "Return")


class ScreenReader(Window):
    def start_screen_reader(self):
        """Answers the environment for the device."""
        os.environ.update(DISPLAY=self.start_display(), XDG_RUNTIME_DIR=self.enterContext(tempfile.TemporaryDirectory()))
        bus = self.start_server("dbus-daemon", "--session", "--print-address")
        os.environ["DBUS_SESSION_BUS_ADDRESS"] = bus.stdout.readline().strip()
        self.start_server("/usr/libexec/at-spi-bus-launcher", "--launch-immediately")
        wait_for(lambda: "true" in subprocess.run(
            ["dbus-send", "--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.NameHasOwner",
             "string:org.a11y.Bus"], capture_output=True, text=True).stdout, "the screen reader's bus")
        import pyatspi
        from gi.repository import GLib
        self.atspi, pyatspi.GLib = pyatspi, GLib
        return {"DISPLAY": os.environ["DISPLAY"], "QT_LINUX_ACCESSIBILITY_ALWAYS_ON": "1"}

    def has(self, role, name):
        try:
            item = self.atspi.findDescendant(self.atspi.Registry.getDesktop(0),
                                             lambda item: item and (role_of(item), item.name) == (role, name))
            return item is not None and [item]
        except self.atspi.GLib.Error:  # an item went while it was being read
            return False

    def find(self, role, name):
        return wait_for(lambda: self.has(role, name), f"the {role} {name!r}")[0]

    def press_item(self, role, name):
        actions = self.find(role, name).queryAction()
        actions.doAction([actions.getName(index) for index in range(actions.nActions)].index("Press"))
