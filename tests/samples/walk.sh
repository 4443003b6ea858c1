#!/usr/bin/env bash
# walk.sh READER BOOK: a user's walk through a copy of the sample book, with real keys and clicks on a
# desktop of its own. It opens the book twice, turns pages, changes a card, which the book saves, and closes the window.
set -euo pipefail
reader=$1
home=$(mktemp -d)
started=()
trap 'kill "${started[@]}" 2>/dev/null || true; wait; rm -rf "$home"' EXIT
export VELLUMIA_HOME=$home XDG_RUNTIME_DIR=$home TMPDIR=$home QT_QPA_PLATFORM=xcb ASAN_OPTIONS=detect_leaks=0
export LC_ALL=C.UTF-8  # the German texts beside the tested reader are only those of a test
cp "$2" "$home/planets.vlk"
cp "$(dirname "$2")"/*.{avi,wav} "$home"

# until_true WHAT COMMAND...
until_true() {
    local end=$((SECONDS + 60))
    while ((SECONDS < end)); do
        "${@:2}" >/dev/null 2>&1 && return
        sleep 0.1
    done
    echo "gave up waiting for $1" >&2
    exit 1
}
is_active() { [ "$(xdotool getactivewindow getwindowname)" = "$1" ]; }
is_in_front() { [ "$(xdotool getactivewindow)" = "$frame" ]; }
heading() { import -window "$frame" -crop 700x60+0+40 -format %# info:; }
has_turned() { [ "$(heading)" != "$before" ]; }
click() { xdotool mousemove --window "$frame" "$1" "$2" click 1; }
brightness() { import -window "$frame" -crop "1x1+$1+$2" -format '%[fx:round(mean)]' info:; }
has_cover() { [ "$(brightness 70 318)$(brightness 20 318)" = 10 ]; }  # its button on the night sky
has_ended() { ! kill -0 "$process"; }

Xvfb -displayfd 3 -screen 0 1280x900x24 3>"$home/display" 2>/dev/null & started+=($!)
until_true "the display" test -s "$home/display"
export DISPLAY=:$(<"$home/display")
openbox >/dev/null 2>&1 & started+=($!)
until_true "the window manager" xdotool get_num_desktops
# A print server that takes every question and answers none.
python3 -c 'import signal, socket, sys
server = socket.socket(socket.AF_UNIX)
server.bind(sys.argv[1])
server.listen()
signal.pause()' "$home/printers" & started+=($!)
until_true "the print server" test -S "$home/printers"
export CUPS_SERVER=$home/printers
"$reader" "$home/planets.vlk" & process=$! started+=($!)
until_true "the book" is_active 'The Planets'
frame=$(xdotool getactivewindow)
until_true "the cover" has_cover
timeout 60 "$reader" "$home/planets.vlk"  # a second double click leaves it to the reader that has the book

before=$(heading)
click 130 320
until_true "the contents" has_turned
for page in $(seq 8); do
    before=$(heading)
    xdotool key alt+g n
    until_true "page $page behind the contents" has_turned
done

# open_and_cancel TITLE KEY...
open_and_cancel() {
    xdotool key "${@:2}"
    until_true "$1" is_active "$1"
    xdotool key Escape
    until_true "the end of $1" is_in_front
}
open_and_cancel History alt+g h
open_and_cancel Find alt+e f
open_and_cancel 'Save As' alt+f a
open_and_cancel 'Print Pages' ctrl+p

click 250 330
xdotool type zebra
xdotool key alt+F4
until_true "the end" has_ended
wait "$process"
grep -q zebra "$home/planets.vlk"
