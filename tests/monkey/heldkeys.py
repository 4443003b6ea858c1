#!/usr/bin/env python3
"""heldkeys.py RUNNER [--seed N] [--acts N]: a user between two programs. He presses keys and buttons at random, goes to
the other program and back, and lets go of them here, there, or while a script works. No key may stay down that he has let
go, and what he types then is all that changes in his text."""

import argparse
import pathlib
import random
import subprocess
import sys

BEGIN = """case heldkeys-{seed}
> draw field from 300,300 to 6000,1500; name of selection = "f"; activated of selection = false
> draw button from 300,2000 to 1800,2600; name of selection = "slow"; excludeTab of selection = true
> draw button from 2000,2000 to 3500,2600; name of selection = "asks"; excludeTab of selection = true; unselect selection
script this book
| to get heldBut known
|   local held
|   step n from 1 to 254
|     if keyState(n) = "down" and not (known contains ("," & n & ",")) and not ("20,144" contains n)
|       push n onto held
|     end
|   end
|   return held
| end
script button "slow"
| to handle buttonClick
|   createFile "works"; closeFile "works"
|   while fileExists("done") <> 1
|   end
|   get removeFile("works"); get removeFile("done")
| end
script button "asks"
| to handle buttonClick
|   request "Go on?" with "Yes" or "No"
| end
outside xev -name Other -geometry 300x200+900+700 >/dev/null &
outside xdotool search --name "^Other" windowactivate --sync
outside xdotool search --name "case.vlk" windowactivate --sync
outside xdotool key Num_Lock
outside sed -i 's|<keyboard>|&<keybind key="A-Tab"><action name="NextWindow"/></keybind>|' ../openbox.xml && openbox --reconfigure
"""

# Keys behind a search in the same command would go to that window alone, past the keyboard.
HERE, THERE = (f'search --name "{name}" windowactivate' for name in ("case.vlk", "^Other"))
# By their places on the keyboard, as xdotool presses the left Ctrl with the right one. Scripts have a number for each and
# one for both sides.
CONTROL, RIGHT_CONTROL, SHIFT, RIGHT_SHIFT, ALT, RETURN = 37, 105, 50, 62, 64, 36
KEYPAD_LEFT = 83  # with Num Lock a 4, unless Shift is held
MODIFIERS = {CONTROL, RIGHT_CONTROL, SHIFT, RIGHT_SHIFT, ALT}
BUTTON = 1  # the mouse's
KEYS = {CONTROL: (162, 17), RIGHT_CONTROL: (163, 17), SHIFT: (160, 16), RIGHT_SHIFT: (161, 16), ALT: (164, 18),
        114: (39,), 111: (38,), RETURN: (13,), 38: (65,), 53: (88,), 65: (32,), KEYPAD_LEFT: (37, 100), BUTTON: (1,)}
IN_PAGE, IN_OTHER, BESIDE = "mousemove 400 350", "mousemove 1000 850", "mousemove 800 300"


def release(key):
    return "mouseup 1" if key == BUTTON else f"keyup {key}"


class User:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.held = []
        self.lines = [BEGIN.format(seed=seed)]

    def do(self, *commands):
        # Of a button that came up elsewhere the reader hears as the mouse comes back.
        self.lines.append("outside " + "; ".join("xdotool " + command for command in (*commands, IN_PAGE)) + "\n")

    def change_key(self):
        """A key goes down, or one that is held comes up."""
        held = self.held
        if held and self.random.random() < 0.6:
            key = held.pop(self.random.randrange(len(held)))
            # Alone it opens the menus.
            return release(key) + ("; xdotool key Escape key Escape" if key == ALT else "")
        key = self.random.choice([k for k in KEYS if k not in held])
        # Alt and a letter work the menus, and both Shift keys end a script.
        if ALT in held or (key == ALT and held) or {key, *held} >= {SHIFT, RIGHT_SHIFT}:
            return HERE
        held.append(key)
        return f"{self.move_mouse()} mousedown 1" if key == BUTTON else f"keydown {key}"

    def move_mouse(self):
        return self.random.choice((IN_PAGE, IN_OTHER, BESIDE))

    def switch(self):
        """The window manager keeps the keyboard until Alt comes up. A slow one hears that as long as Tab is held."""
        if MODIFIERS & {*self.held}:
            return HERE
        meanwhile = release(self.held.pop()) if self.held else ""
        return f"keydown {ALT} keydown Tab {meanwhile} keyup {ALT} keyup Tab"

    def changes(self):
        """Some at once, here and there."""
        moves = [self.change_key, self.change_key, self.change_key, self.move_mouse, self.switch,
                 lambda: HERE, lambda: THERE]
        return [self.random.choice(moves)() for _ in range(self.random.randint(1, 6))]

    def while_a_script_works(self):
        acts = "; ".join("xdotool " + command for command in ["click 1", *self.changes(), IN_PAGE])
        self.lines.append(f"outside (until test -e works; do sleep 0.02; done; {acts}; touch done) >/dev/null 2>&1 &\n"
                          'click on button "slow"\n')

    def answer(self):
        self.lines.append('click on button "asks"\n')
        self.held.append(RETURN)
        self.do(f"keydown {RETURN}")

    def let_go_and_write(self):
        self.do(*map(release, self.held), HERE)
        self.held.clear()
        self.check()
        self.lines.append('key keyEscape\nkey keyEscape\n'
                          '> text of field "f" = "a chapter"\nclick 2000,600\nkey keyEnd\ntype "ax"\n'
                          'expr text of field "f" => "a chapterax"\n')

    def check(self):
        known = ",".join(str(n) for key in self.held for n in KEYS[key])
        self.lines.append(f'expr heldBut(",{known},") => ""\n')

    def act(self):
        kind = self.random.random()
        if kind < 0.15:
            self.let_go_and_write()
        elif kind < 0.25 and not self.held:
            self.while_a_script_works()
        elif kind < 0.3 and not self.held:
            self.answer()
        else:
            self.do(*self.changes())
        self.check()


def main():
    options = argparse.ArgumentParser()
    options.add_argument("runner")
    options.add_argument("--seed", type=int, default=1)
    options.add_argument("--acts", type=int, default=100)
    chosen = options.parse_args()
    user = User(chosen.seed)
    for _ in range(chosen.acts):
        user.act()
    user.let_go_and_write()
    case = pathlib.Path(f"heldkeys-{chosen.seed}.txt").resolve()
    case.write_text("".join(user.lines))
    if subprocess.run([chosen.runner, "--desktop", case]).returncode:
        sys.exit(f"The lines of {case} lead there.")
    case.unlink()


main()
