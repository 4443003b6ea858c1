#!/usr/bin/env python3
"""requests.py PROGRAMS: real readers that are asked to end from outside, by the terminal that they were started in, by
another program, or as their display goes. Each has a book that saves itself, and a change in it. In some a script runs
without end, already or once it hears that the book is left; in one it is just saving something. Some more live through
the saves and the end of a desktop's session. The last is a user who closes windows, of a book that always shows the next
one."""

import contextlib
import http.server
import os
import pathlib
import pty
import shutil
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import threading
import time

from sessionmanager import ANY_QUESTIONS, BOTH, NO_QUESTIONS, SessionManager

programs = pathlib.Path(sys.argv[1]).resolve()
os.environ["ASAN_OPTIONS"] = "detect_leaks=0"
os.environ["DBUS_SESSION_BUS_ADDRESS"] = "disabled:"
os.environ["no_proxy"] = "127.0.0.1"

BOOK = """script of this book =
| to handle firstIdle
|   saveOnClose of this book = "yes"
|   v of this book = "work" & "ed"
|   createFile "ready"
|   closeFile "ready"
|   while BUSY
|   end
| end
| to handle leaveBook
|   while LEAVES
|   end
| end
"""

WORKED_IN = """script of this book =
| to handle firstIdle
|   v of this book = "work" & "ed"
|   createFile "ready"
|   closeFile "ready"
| end
| to handle buttonClick
|   createFile "clicked"
|   closeFile "clicked"
| end
"""

LEADING_AWAY = """script of this book =
| to handle buttonClick
|   go to page 1 of book "SERVER/case.vlk"
| end
"""

TYPED_IN = """draw field from 300,300 to 6000,1200
name of selection = "f"
activated of selection = false
selection = null
script of this book =
| to handle firstIdle
|   saveOnClose of this book = "yes"
|   select text of field "f"
|   createFile "ready"
|   closeFile "ready"
|   while fileExists("typed") <> 1
|   end
| end
"""

LAST_WORDS = """draw field from 300,300 to 6000,1200
activated of selection = false
selection = null
new viewer
name of it = "last"
defaultPage of it = this page
script of this book =
| to handle firstIdle
|   createFile "ready"
|   closeFile "ready"
| end
| to handle leaveBook
|   show viewer "last" as modal
| end
| to handle enterWindow
|   createFile "asked"
|   closeFile "asked"
| end
"""

NEVER_DONE = """script of this book =
| to handle firstIdle
|   caption of mainWindow = "Busy"
|   send goesOn
| end
| to handle goesOn
|   while true
|   end
| end
| to handle buttonClick
|   while true
|     ASKS
|   end
| end
"""

CALLS_ITSELF = """draw button from 300,300 to 3000,1200
name of selection = "Caller"
script of selection =
| to get called depth
|   if caption of mainWindow = "Clicked"
|     caption of mainWindow = "Goes on in" && name of self
|   end
|   TAKES_LONG
|   return depth = 0 or (called(depth - 1) of self and called(depth - 1) of self)
| end
selection = null
script of this book =
| to handle firstIdle
|   caption of mainWindow = "Busy"
|   get called(100) of button "Caller"
| end
| to handle buttonClick
|   caption of mainWindow = "Clicked"
| end
"""

SAVING = """script of this book =
| to handle firstIdle
|   saveOnClose of this book = "yes"
|   createFile "ready"
|   closeFile "ready"
|   while fileExists("asked") <> 1
|   end
|   v of this book = "work" & "ed"
| end
"""

BREEDING = """script of this book =
| to handle firstIdle
|   new viewer
|   show it as modal
| end
| to handle leaveWindow
|   sysSuspend = false
|   new viewer
|   show it as modal
| end
"""


def wait_until(what, holds):
    end = time.monotonic() + 200  # on a busy machine; what hangs waits for ever
    while not holds():
        if time.monotonic() > end:
            sys.exit(f"gave up waiting for {what}")
        time.sleep(0.05)


@contextlib.contextmanager
def display():
    reading, writing = os.pipe()
    # Else it begins anew when the first who asks has gone, and whoever comes then is turned away.
    command = ["Xvfb", "-noreset", "-displayfd", str(writing), "-screen", "0", "800x600x24"]
    server = subprocess.Popen(command, pass_fds=[writing], stderr=subprocess.DEVNULL)
    os.close(writing)
    with os.fdopen(reading) as numbers:
        os.environ["DISPLAY"] = ":" + numbers.readline().strip()
    # A page hears that nothing happens only once its window is active.
    manager = subprocess.Popen(["openbox"], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
    try:
        asked = ["xdotool", "get_num_desktops"]
        wait_until("the window manager", lambda: subprocess.run(asked, capture_output=True).returncode == 0)
        yield server
    finally:
        for started in manager, server:
            started.kill()
            started.wait()


def readers_of(book):
    """A shell may have started it, so it isn't our child."""
    found = []
    for entry in pathlib.Path("/proc").glob("[0-9]*"):
        with contextlib.suppress(OSError):
            line = (entry / "cmdline").read_bytes().split(b"\0")
            if str(book).encode() in line and b"vlshellr" in line[0]:
                found.append(int(entry.name))
    return found


def close_terminal(terminal, reader, server):
    os.close(terminal)


def press_control_c(terminal, reader, server):
    os.write(terminal, b"\x03")


def terminate(terminal, reader, server):
    os.kill(reader, signal.SIGTERM)


def end_display(terminal, reader, server):
    server.kill()


def make_book(home, text):
    book = home / "case.vlk"
    (home / "case.txt").write_text(text)
    own = home / "own"  # no book lies there: the scripts of one in the run-time folder may do little
    own.mkdir(mode=0o700)
    os.environ.update({name: str(own) for name in ("HOME", "VELLUMIA_HOME", "XDG_RUNTIME_DIR", "XDG_DATA_HOME", "TMPDIR")})
    os.environ["QT_QPA_PLATFORM"] = "offscreen"
    subprocess.run([programs / "makebook", book, home / "case.txt"], check=True)
    os.environ["QT_QPA_PLATFORM"] = "xcb"
    return book


def try_out(request, endless=""):
    what = f"{request.__name__}, {endless or 'idle'}"
    with tempfile.TemporaryDirectory() as folder, display() as server:
        home = pathlib.Path(folder)
        text = BOOK
        for word in "BUSY", "LEAVES":
            text = text.replace(word, str(word == endless).lower())
        book = make_book(home, text)

        shell, terminal = pty.fork()
        if shell == 0:
            for each in signal.SIGINT, signal.SIGHUP:  # ignored where this runs in the background
                signal.signal(each, signal.SIG_DFL)
            os.chdir(folder)
            os.execlp("bash", "bash", "--norc", "-i")
        os.write(terminal, f"{programs / 'vlshellr'} {book}\n".encode())
        wait_until(f"the book ({what})", (home / "ready").exists)
        reader, = readers_of(book)
        time.sleep(0.3)  # the script has only begun
        request(terminal, reader, server)
        try:
            wait_until(f"the reader's end ({what})", lambda: not readers_of(book))
        finally:
            for left in [*readers_of(book), shell]:
                os.kill(left, signal.SIGKILL)
            os.waitpid(shell, 0)
            if request is not close_terminal:
                os.close(terminal)
        if b"worked" not in book.read_bytes():
            sys.exit(f"the change is lost ({what})")


def terminate_what_is_saving():
    with tempfile.TemporaryDirectory() as folder, display():
        home = pathlib.Path(folder)
        book = make_book(home, SAVING)
        reader = subprocess.Popen([programs / "vlshellr", book], cwd=home)
        try:
            wait_until("the book (saving)", (home / "ready").exists)
            reader.terminate()
            time.sleep(0.5)
            (home / "asked").touch()
            wait_until("the reader's end (saving)", lambda: reader.poll() is not None)
        finally:
            reader.kill()
            reader.wait()
        if b"worked" not in book.read_bytes():
            sys.exit("a script that was saving has been cut off")


def end_wayland_display(takes_disk_along):
    with tempfile.TemporaryDirectory() as folder:
        home = pathlib.Path(folder)
        book = make_book(home, WORKED_IN)
        disk = home / "disk"
        if takes_disk_along:
            disk.mkdir()
            book = book.rename(disk / book.name)
            book.chmod(0o444)
        command = ["weston", "--backend=headless-backend.so", "--socket=display"]
        started = [subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)]
        try:
            wait_until("the display (Wayland)", (home / "own" / "display").exists)
            wayland = {**os.environ, "QT_QPA_PLATFORM": "wayland", "WAYLAND_DISPLAY": "display", "HOME": folder}
            started.append(subprocess.Popen([programs / "vlshellr", book], cwd=home, env=wayland))
            wait_until("the book (Wayland)", (book.parent / "ready").exists)
            if takes_disk_along:
                disk.rename(home / "gone")
                disk.mkdir()  # its mount point stays
            started[0].kill()
            wait_until("the reader's end (Wayland)", lambda: started[1].poll() is not None)
        finally:
            for each in started:
                each.kill()
                each.wait()
        # He would have been asked.
        if b"worked" not in (home / "case (not saved).vlk").read_bytes():
            sys.exit(f"the change is lost with the display (Wayland, {takes_disk_along=})")
        if (home / "case (not saved).vlk").stat().st_mode & 0o77:
            sys.exit("others can read what he hasn't saved")


def end_amid(event, text, spares_display=False):
    with tempfile.TemporaryDirectory() as folder, display() as server:
        home = pathlib.Path(folder)
        book = make_book(home, text)
        disk = home / "disk"
        disk.mkdir()
        book = book.rename(disk / book.name)
        reader = subprocess.Popen([programs / "vlshellr", book], env={**os.environ, "HOME": folder})
        try:
            wait_until(f"the book ({event.__name__})", (disk / "ready").exists)
            work = event(disk, reader)
            (reader if spares_display else server).kill()
            wait_until(f"the reader's end ({event.__name__})", lambda: reader.poll() is not None)
        finally:
            reader.kill()
            reader.wait()
        wait_until(f"a copy of his work ({event.__name__})",
                   lambda: any(work in copy.read_bytes() for copy in home.rglob("case (not saved*).vlk")))


def unanswered_question(disk, reader):
    press("BackSpace")
    reader.terminate()
    wait_until("the question (unanswered)", lambda: is_shown("^/"))
    press("n")  # he types on
    time.sleep(0.5)
    return b"worked"


def failed_save(disk, reader):
    disk.rename(disk.with_name("gone"))
    reader.terminate()
    wait_until("the question (failed save)", lambda: is_shown("^/"))
    press("alt+y")
    wait_until("the error (failed save)", lambda: is_shown("^Error$"))
    return b"worked"


def last_words(disk, reader):
    (disk / "asked").unlink(missing_ok=True)
    reader.terminate()
    wait_until("the window for his last words",
               lambda: (disk / "asked").exists() or (is_shown("^/") and press("alt+n")))
    subprocess.run(["xdotool", "sleep", "0.5", "type", "last words"], check=True)
    time.sleep(0.5)
    return b"last words"


def is_shown(title):
    return subprocess.run(["xdotool", "search", "--onlyvisible", "--name", title], capture_output=True).returncode == 0


def press(key):
    """Once he has read what has come up."""
    subprocess.run(["xdotool", "sleep", "0.6", "key", key], check=True)


def close(title):
    """As long as it is there: others open and go meanwhile."""
    search = ["xdotool", "search", "--onlyvisible", "--name", title]
    for window in subprocess.run(search, capture_output=True, text=True).stdout.split()[:1]:
        subprocess.run(["wmctrl", "-i", "-c", window])


def click(x=300, y=400):
    subprocess.run(["xdotool", "mousemove", str(x), str(y), "click", "1", "sleep", "0.2"], check=True)


@contextlib.contextmanager
def session(text=WORKED_IN):
    """A book, with a change in it if no other text is given, and a desktop for its reader."""
    with tempfile.TemporaryDirectory() as folder, display():
        book = make_book(pathlib.Path(folder), text)
        manager = SessionManager()
        started = []

        def start(*command, cwd=folder):
            started.append(subprocess.Popen(command, cwd=cwd))
            return started[-1]

        def wait(what, holds):
            wait_until(f"{what} (session)", lambda: manager.serve() or holds())
        try:
            yield book, manager, start, wait
        finally:
            manager.close()
            del os.environ["SESSION_MANAGER"]
            for reader in started:
                reader.kill()
                reader.wait()


def save_session_and_log_out_twice():
    with session() as (book, manager, start, wait):
        reader = start(programs / "vlshellr", book)
        wait("the book", lambda: is_shown("Vellumia"))
        manager.save(BOTH, False, NO_QUESTIONS)
        wait("a save", lambda: manager.done)

        def asks():  # and hears the answer
            focus = subprocess.run(["xdotool", "getwindowfocus", "getwindowname"], capture_output=True)
            return focus.stdout.startswith(b"/")

        def log_out(answer="alt+n"):
            manager.save(BOTH, True, ANY_QUESTIONS)
            wait("the question at the logout", asks)
            press(answer)
            wait("the answer", lambda: manager.done)
            return manager.done[0]
        if log_out("Escape"):
            sys.exit("the session may end though he has said Cancel")
        manager.go_on()
        log_out()
        # Another program has called it off. What he didn't want to save is still there.
        for goes_on in (lambda: press("alt+F4"), lambda: (click(), reader.terminate())):
            goes_on()
            wait("the question about what he goes on with", asks)
            press("Escape")
            wait("his return", lambda: not asks())
            log_out()
        manager.end()
        wait("the reader's end", lambda: reader.poll() is not None)


def work_while_another_program_asks():
    with session() as (book, manager, start, wait):
        start(programs / "vlshellr", book)
        wait("the book", (book.parent / "ready").exists)
        time.sleep(1)  # amid a script it hears nothing of the user
        manager.asks_another = True
        manager.save(BOTH, True, ANY_QUESTIONS)
        wait("the reader's wish to ask", lambda: manager.lets_wait)
        click()
        wait("the click", (book.parent / "clicked").exists)


def log_out_before_the_last_words_are_heard():
    with session(TYPED_IN) as (book, manager, start, wait):
        reader = start(programs / "vlshellr", book)
        wait("the book", (book.parent / "ready").exists)
        subprocess.run(["xdotool", "sleep", "0.5", "type", "last words"], check=True)
        manager.save(BOTH, True, ANY_QUESTIONS)
        (book.parent / "typed").touch()
        wait("the logout", lambda: manager.done)
        manager.end()
        wait("the reader's end", lambda: reader.poll() is not None)
        if b"last words" not in book.read_bytes():
            sys.exit("what he typed before the logout is lost")


def log_out_before_a_book_that_never_ends_has_heard_a_click(asks):
    with session(NEVER_DONE.replace("ASKS", asks)) as (book, manager, start, wait):
        start(programs / "vlshellr", "-SYS:S", book)
        wait("the book", lambda: is_shown("Busy"))
        click()
        manager.save(BOTH, True, ANY_QUESTIONS)
        wait(f"the logout ({asks})", lambda: manager.done)


def log_out_while_an_object_calls_itself():
    with session(CALLS_ITSELF.replace("TAKES_LONG", 300 * "name of self = name of self; ")) as (book, manager, start, wait):
        start(programs / "vlshellr", "-SYS:S", book)
        wait("the book", lambda: is_shown("Busy"))
        click()
        manager.save(BOTH, True, ANY_QUESTIONS)
        wait("the script to go on", lambda: is_shown("Goes on"))
        if not is_shown("Goes on in Caller"):
            sys.exit("after a logout a script goes on in another object")


def log_out_while_a_server_is_silent():
    with socket.create_server(("127.0.0.1", 0)) as server:
        text = LEADING_AWAY.replace("SERVER", f"http://127.0.0.1:{server.getsockname()[1]}")
        with session(text) as (book, manager, start, wait):
            start(programs / "vlshellr", book)
            wait("the book", lambda: is_shown("Vellumia"))
            click()
            asked = server.accept()
            begun = time.monotonic()
            manager.save(BOTH, True, ANY_QUESTIONS)
            wait("the logout (silent server)", lambda: manager.done)
            asked[0].close()
            if time.monotonic() - begun > 20:
                sys.exit("a silent server holds up the logout")


def serve_pages():
    pages = http.server.ThreadingHTTPServer(("127.0.0.1", 0), http.server.SimpleHTTPRequestHandler)
    threading.Thread(target=pages.serve_forever, daemon=True).start()
    return f"http://127.0.0.1:{pages.server_port}"


def make_page(name, text):
    """Here, for the server."""
    pathlib.Path(f"{name}.txt").write_text(text)
    subprocess.run([programs / "makebook", f"{name}.vlk", f"{name}.txt"], check=True,
                   env={**os.environ, "QT_QPA_PLATFORM": "offscreen"})


def write_slow_drawing(path):
    """One rectangle over the other."""
    def record(function, *words):
        return struct.pack(f"<IH{len(words)}h", 3 + len(words), function, *words)
    records = record(0x20C, 1000, 1000) + 150_000 * record(0x41B, 990, 990, 5, 5) + record(0)
    place = struct.pack("<IH4hHI", 0x9AC6CDD7, 0, 0, 0, 1000, 1000, 96, 0)
    check = 0
    for word, in struct.iter_unpack("<H", place):
        check ^= word
    head = struct.pack("<HHHIHIH", 1, 9, 0x300, 9 + len(records) // 2, 0, 7, 0)
    path.write_bytes(place + struct.pack("<H", check) + head + records)


def log_out_while_a_page_from_a_server_is_drawn():
    with session("") as (book, manager, start, wait), contextlib.chdir(book.parent):
        write_slow_drawing(book.parent / "slow.wmf")
        three = 3 * 'importGraphic "slow.wmf"\nbounds of selection = 0,0,8000,5000\n'
        make_page("drawn", "sysLockScreen = true\n" + three)
        reader = start(programs / "vlshellr", serve_pages() + "/drawn.vlk")
        wait("the page", lambda: is_shown(r"127\.0\.0\.1"))
        time.sleep(1)  # it is being drawn
        manager.save(BOTH, True, ANY_QUESTIONS)
        wait("the logout", lambda: manager.done or reader.poll() is not None)
        manager.end()
        wait("the reader's end", lambda: reader.poll() is not None)
        if reader.poll() != 0:
            sys.exit("the reader has crashed at the logout")


def log_out_and_in():
    with session() as (book, manager, start, wait), contextlib.chdir(book.parent):
        own = shutil.copy(book, book.with_name("Übung.vlk"))
        reader = start(programs / "vlshellr", "-SYS:S", own.name)
        secure = r"bung\.vlk.*Secure Mode"
        wait("the book", lambda: is_shown(secure))
        manager.save(BOTH, True, ANY_QUESTIONS)
        wait("the logout", lambda: manager.done)
        manager.end()
        wait("the reader's end", lambda: reader.poll() is not None)
        reader = start(*manager.properties["RestartCommand"], cwd="/")
        wait("the book after the next login", lambda: is_shown(secure))
        manager.crash()
        time.sleep(0.5)
        if reader.poll() is not None:
            sys.exit("the reader has gone with the session manager")


def close_what_always_shows_the_next():
    with tempfile.TemporaryDirectory() as folder, display():
        reader = subprocess.Popen([programs / "vlshellr", "-SYS:S", make_book(pathlib.Path(folder), BREEDING)])
        shown = ["xdotool", "search", "--onlyvisible", "--name", "Secure Mode"]
        wait_until("its windows", lambda: len(subprocess.run(shown, capture_output=True).stdout.split()) > 5)

        def has_ended():
            subprocess.run(["wmctrl", "-c", "Vellumia - "])  # windows come and go while it looks
            time.sleep(1)
            return reader.poll() is not None
        try:
            wait_until("the reader's end (windows closed)", has_ended)
        finally:
            reader.kill()
            reader.wait()


for each in close_terminal, press_control_c, terminate, end_display:
    try_out(each)
    try_out(each, "BUSY")
try_out(terminate, "LEAVES")
terminate_what_is_saving()
end_wayland_display(takes_disk_along=False)
end_wayland_display(takes_disk_along=True)
end_amid(failed_save, WORKED_IN)
end_amid(unanswered_question, WORKED_IN, spares_display=True)
end_amid(last_words, LAST_WORDS)
end_amid(last_words, LAST_WORDS.replace("firstIdle", "firstIdle; v of this book = 1"))
save_session_and_log_out_twice()
work_while_another_program_asks()
log_out_before_the_last_words_are_heard()
log_out_before_a_book_that_never_ends_has_heard_a_click("")
log_out_before_a_book_that_never_ends_has_heard_a_click('request "Stay?"')
log_out_while_an_object_calls_itself()
log_out_while_a_server_is_silent()
log_out_while_a_page_from_a_server_is_drawn()
log_out_and_in()
close_what_always_shows_the_next()
