"""facelith from outside: a real window under Xvfb, what a screen reader finds in it, and pictures."""

import ctypes
import os
import plistlib
import re
import signal
import struct
import subprocess
import sys
import tempfile
import time
import unittest
from pathlib import Path

from device import BIN_DIR, Device, wait_for
from window import ScreenReader, Window

ROOT = Path(__file__).resolve().parents[2]
PROGRAMS = ["com.velmar.device", "com.velmar.plinthos", "com.velmar.facelith", "com.velmar.specimen", "com.velmar.notewaved",
            "com.velmar.wardend", "com.velmar.Ticketra"]
FIRST_BUTTON = 200, 763


def close_window(display_name, window):
    """As a window manager does for its close button."""
    x11, long = ctypes.CDLL("libX11.so.6"), ctypes.c_long
    x11.XOpenDisplay.restype = long
    display = long(x11.XOpenDisplay(display_name.encode()))
    protocols, delete = (x11.XInternAtom(display, name, 0) for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW"))
    client_message = (long * 24)(33, 0, 0, display.value, window, protocols, 32, delete)
    x11.XSendEvent(display, long(window), 0, long(0), client_message)
    x11.XCloseDisplay(display)


class ScreenTest(Window, unittest.TestCase):
    def start_device(self, **environment):
        self.phone = self.enterContext(Device(programs=PROGRAMS, facts={"name": "Ada's phone"}, environment=environment))
        self.addCleanup(lambda: self.assertNotIn(".qml:", self.phone.output()))

    def show_card(self):
        self.phone.tool("ui", "show", "SpecimenCard", "--service", "com.velmar.specimen.cards")
        self.wait_until_shown("page Start")

    def wait_until_shown(self, text):
        wait_for(lambda: text in self.phone.tool("ui", "look"), f"{text!r} on the screen")


class WindowTest(ScreenTest):
    def test_mouse_and_keys(self):
        self.start_device(DISPLAY=self.start_display())
        self.phone.set_fact("less-motion", True)
        self.show_card()
        self.focus_window()
        self.repeat_until_logged("Start button", "mousemove", "--window", self.window, *FIRST_BUTTON, "click", 1)
        self.wait_until_shown("page Code")

        self.press("1", "2", "3", "4")
        self.wait_until_shown("That code is wrong")
        self.press("7", "9", "BackSpace", "3")
        wait_for(lambda: '"73"' in self.phone.tool("ui", "look", "--json"), "the digits")

        renderer = self.phone.signal("com.velmar.facelith", signal.SIGKILL)
        self.phone.wait_for_process("com.velmar.facelith", other_than=renderer)
        self.focus_window()
        self.press("1")
        self.xdotool("type", "--delay", 60, "5 and on, while the field gives way to a button ")
        self.wait_until_shown("page Room")
        self.xdotool("sleep", 1.3, "key", "space", "Return")  # from somebody who types slowly

        self.press("shift+Tab", "Down")
        self.press("Tab", "Return")
        self.phone.wait_for_log("Room 3")
        self.wait_until_shown("page Name")

        subprocess.run(["setxkbmap", "de"], env=self.phone.environment, check=True)
        self.press("udiaeresis", "dead_acute", "e")
        self.wait_until_shown("<üé>")

        self.press("Escape")
        self.wait_until_shown("Leave the setup?")
        self.press("Tab", "Return")
        wait_for(lambda: "Leave the setup?" not in self.phone.tool("ui", "look"), "the end of the alert")
        self.press("F1")
        self.phone.wait_for_log("Dismissing with reason 4")
        wait_for(lambda: not self.phone.process("com.velmar.facelith"), "the end of the renderer")
        self.assertFalse(self.find_window())

    def thumbnail(self, *source):
        return subprocess.run(["ffmpeg", "-v", "error", *source, "-frames:v", "1", "-vf", "scale=50:102:flags=area,format=gray",
                               "-f", "rawvideo", "-"], capture_output=True, check=True).stdout

    def window_is_as_pictured(self):
        self.phone.tool("ui", "picture", picture := self.phone.scratch / "picture.png")
        window = self.thumbnail("-f", "x11grab", "-draw_mouse", "0", "-video_size", "400x820",
                                "-i", self.phone.environment["DISPLAY"])
        return max(abs(a - b) for a, b in zip(window, self.thumbnail("-i", picture), strict=True)) < 32

    def test_the_pages_of_an_app_take_turns_in_the_window(self):
        self.start_device(DISPLAY=self.start_display())
        self.phone.tool("wallet", "add-card", "Everyday")
        self.phone.tool("open", "com.velmar.Ticketra")
        self.focus_window()
        everyday, all_passes = (200, 368), (200, 571)
        for page, button in ("Start", everyday), ("Pass", all_passes), ("Start", everyday):
            self.wait_until_shown(f"page {page}")
            wait_for(self.window_is_as_pictured, f"the page {page} in the window")
            self.xdotool("mousemove", "--window", self.window, *button, "click", 1)

    def test_a_double_click_presses_nothing_that_has_just_come_up(self):
        self.start_device(DISPLAY=self.start_display())
        self.phone.tool("wallet", "add-card", "Everyday")
        for amount in 1, 2:
            self.phone.tool("wallet", "pay", "Everyday", amount, "--merchant", "Shop")
        self.focus_window()
        self.catch_up()
        cross = 361, 76
        self.xdotool("mousemove", "--window", self.window, *cross, "click", "--repeat", 2, "--delay", 300, 1, "sleep", 1)
        self.assertRegex(self.phone.tool("ui", "notifications"), r"^1 .* 1\.00 USD at Shop .*$")

        self.show_card()
        self.phone.tool("ui", "tap", "Begin")
        self.wait_until_shown("page Code")
        self.catch_up()
        self.xdotool("mousemove", "--window", self.window, 200, 790, "click", "--repeat", 3, "--delay", 100, 1)
        wait_for(lambda: '"000"' in self.phone.tool("ui", "look", "--json"), "the digits")

    def test_what_was_typed_for_one_field_does_not_go_to_the_next(self):
        self.start_device(DISPLAY=self.start_display())
        self.phone.tool("ui", "show", "SpecimenCard", "hasRoom=1", "--service", "com.velmar.specimen.cards")
        self.wait_until_shown("page Start")
        self.phone.tool("ui", "tap", "Begin")
        self.wait_until_shown("page Code")
        self.focus_window()
        self.catch_up()
        self.xdotool("type", "--delay", 60, "--args", 1, "7315 and on, while the name takes the place of the code",
                     "key", "Return", "sleep", 1.5, "type", "Ada")
        self.wait_until_shown("<Ada>")

    def test_what_comes_by_itself_takes_no_focus_from_other_windows(self):
        self.start_device(DISPLAY=self.start_display())
        focus = self.xdotool("getwindowfocus")
        self.phone.tool("open", "settings:page=WIFI")
        wait_for(self.find_window, "the window")
        self.catch_up()
        self.assertEqual(self.xdotool("getwindowfocus"), focus)

    def test_a_swipe_a_click_beside_and_closing_the_window(self):
        self.start_device(DISPLAY=self.start_display())
        self.phone.set_fact("less-motion", True)
        for reason, gesture in (19, [(200, 500), "mousedown", (200, 600), (200, 800), "mouseup"]), (1, [(200, 100), "click"]):
            self.show_card()
            self.focus_window()
            self.catch_up()
            command = [word for step in gesture
                       for word in ([step, 1] if isinstance(step, str) else ["mousemove", "--window", self.window, *step])]
            self.repeat_until_logged(f"Dismissing with reason {reason}", *command)
            wait_for(lambda: "Card" not in self.phone.tool("ui", "look"), "the card's end")

        self.show_card()
        self.focus_window()
        close_window(self.phone.environment["DISPLAY"], int(self.window))
        self.phone.wait_for_log("Dismissing with reason 21")
        self.show_card()
        self.focus_window()


class ScreenReaderTest(ScreenReader, ScreenTest):
    def test_roles_names_and_press(self):
        self.start_device(**self.start_screen_reader())
        self.show_card()
        self.find("dialog", "Set up this TV box")
        self.find("heading", "Set up this TV box")
        self.find("label", "It gets its network and account from this phone.")
        self.find("button", "Close")
        self.press_item("button", "Begin")
        self.find("text", "0 of 4")

        self.press_item("button", "Close")
        self.find("dialog", "Leave the setup?")
        self.assertFalse(self.has("text", "0 of 4"))
        self.assertFalse(self.has("button", "Close"))
        self.press_item("button", "Cancel")

        self.press_item("button", "7")
        self.find("text", "1 of 4")
        time.sleep(1.5)  # what changes on a page that has just appeared is no alert
        self.phone.tool("ui", "type", "000")
        self.find("alert", "That code is wrong. Try again.")
        self.phone.tool("ui", "type", "7315")
        self.press_item("list item", "Office")
        self.press_item("button", "Continue")
        self.phone.wait_for_log("Room 4")
        self.phone.tool("ui", "tap", "Skip")
        self.find("label", "Left, 80 percent, charging")


class PictureTest(ScreenTest):
    def picture(self):
        file = self.phone.scratch / "picture.png"
        self.phone.tool("ui", "picture", file)
        return file.read_bytes()

    def test_a_picture_needs_no_display_and_follows_the_facts(self):
        self.start_device(QT_QPA_PLATFORM="vnc")
        self.show_card()
        self.assertIsNone(self.phone.process("com.velmar.facelith"))
        light = self.picture()
        self.assertEqual(struct.unpack(">II", light[16:24]), (800, 1640))
        self.assertEqual(self.picture(), light)
        self.phone.set_fact("appearance", "dark")
        self.assertNotEqual(self.picture(), light)
        self.phone.set_fact("orientation", "landscape-left")
        self.assertEqual(struct.unpack(">II", self.picture()[16:24]), (1640, 800))
        wait_for(lambda: not self.phone.process("com.velmar.facelith"), "the end of the renderer")


class QmlTest(unittest.TestCase):
    CARD, BANNER, PILL = 1, 2, 4

    def setUp(self):
        self.numbers = iter(range(1, 1000))

    def element(self, kind, *children, **properties):
        return {"id": next(self.numbers), "kind": kind, "properties": properties, "children": children}

    def draw(self, *layers):
        """Answers the flaws and the sheet."""
        folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        layers = [{"info": {"number": next(self.numbers), "kind": kind}, "scene": {"pages": [page]}} for kind, page in layers]
        (folder / "Screen.plist").write_bytes(plistlib.dumps({"layers": layers}))
        done = subprocess.run([BIN_DIR / "facelith", folder / "sheet.png", folder / "Screen.plist"], capture_output=True, text=True,
                              env={**os.environ, "ASAN_OPTIONS": "detect_leaks=0"})
        self.assertEqual(done.returncode, 1 if done.stdout else 0, done.stderr)
        return done.stdout, (folder / "sheet.png").read_bytes()

    def flaws_of(self, *layers):
        return self.draw(*layers)[0]

    def test_the_contact_sheet_finds_flaws(self):
        element = self.element
        page = element("page",
                       element("content", element("title", text="Bell"),
                               element("overlay", element("text", text="One"), element("text", text="Two")),
                               element("image", name="Unicorn"), element("slider"), element("text", text="BELL_TITLE"),
                               element("text", text="Ring %@"), element("text", text="W", font={"points": 900})),
                       element("buttons", element("button"), *(element("button", text=f"B{index}") for index in range(6))))
        pill = element("page", element("content", element("item", text="Stylus")), style="pill")
        flaws = self.flaws_of((self.CARD, page), (self.PILL, pill))
        for flaw in ('light: "One" and "Two" overlap', 'light: a button has no name', 'light: there is no drawing for "Unicorn"',
                     'light: nothing draws the kind "slider"', 'light: "BELL_TITLE" is no finished text',
                     'light: "Ring %@" is no finished text', 'light: the text "W" is cut', 'turned: the button "B5" is off the screen',
                     'light: the pages "Bell" and "Stylus" overlap'):
            self.assertIn(flaw, flaws)
        self.assertNotIn('light: the button', flaws)

    def test_a_card_and_banners_keep_clear_of_each_other(self):
        element = self.element
        text = "It gets its network and its account from this phone. " * 5
        card = element("page", element("content", element("title", text="Set up this TV box"), element("text", text=text)),
                       element("buttons", element("button", text="Begin"), element("button", text="Later")), element("close"))
        banners = [element("page", element("content", element("item", name="App", text=f"The TV box in room {room}", detail=text[:53])),
                           element("buttons", element("button", text="Open")), element("close"), style="notification")
                   for room in range(3)]
        self.assertEqual(self.flaws_of((self.CARD, card), *((self.BANNER, banner) for banner in banners)), "")

    def test_a_long_word_ends_its_line_at_a_good_place(self):
        element = self.element
        words = ["ada.music@example.com", "“kim@weather.example”.", "https://www.films.example/in", "Wohnzimmerlautsprecher"]
        elements = [each for word in words for each in (element("text", text=word), element("item", text=word, detail=word),
                                                        element("text", text=word, ranges=[{"start": 1, "length": 15, "bold": True}]))]
        page = element("page", element("content", element("picker", rows=words), *elements))
        self.assertEqual(self.flaws_of((self.CARD, page)), "")

    def test_a_name_turns_no_sentence_around(self):
        def sheet_of(text):
            return self.draw((self.CARD, self.element("page", self.element("content", self.element("text", text=text)))))[1]

        self.assertNotEqual(sheet_of("שרה wants it"), sheet_of("wants it שרה"))
        self.assertEqual(sheet_of("Ada\u202e wants it"), sheet_of("Ada wants it"))

    def test_all_text_is_plain(self):
        """Qt would fetch a picture that stands as markup in a peer's name."""
        for file in (ROOT / "facelith/qml").glob("*.qml"):
            source = file.read_text()
            self.assertEqual(len(re.findall(r"\bText(Edit)? {", source)), source.count(".PlainText"), file.name)

    def test_lint(self):
        done = subprocess.run(["/usr/lib/qt6/bin/qmllint", "-I", ROOT / "tests/screen/lint", "--unqualified", "disable",
                               *(ROOT / "facelith/qml").glob("*.qml")], capture_output=True, text=True)
        misjudged = '"callLater"', '"QVariantList"'  # by this version
        findings = [line for line in done.stderr.splitlines() if line.startswith(("Warning", "Error"))]
        self.assertEqual([line for line in findings if not any(word in line for word in misjudged)], [])


if __name__ == "__main__":
    unittest.main(warnings="ignore")
