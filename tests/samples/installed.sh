#!/usr/bin/env bash
# installed.sh CMAKE BUILD: installs to a temporary prefix, where a double click opens a book that then writes beside
# itself, and moves that. The commands there make another, which the reader opens; it goes through the sample and starts the
# first one. Whatever it loads of ours must come from the prefix.
set -euo pipefail
home=$(realpath "$(mktemp -d)")
trap 'rm -rf "$home"' EXIT
export VELLUMIA_HOME=$home XDG_RUNTIME_DIR=$home TMPDIR=$home QT_QPA_PLATFORM=offscreen
export XDG_DATA_HOME=$home/first/share
"$1" --install "$2" --prefix "$home/first" >/dev/null
cd "$home"

fail() { echo "$*" >&2; exit 1; }
grep -qx "$home/first/share/applications/vellumia.desktop" "$2/install_manifest.txt" || fail "the menu entry would stay"

mkdir books
cat >next.txt <<END
script of this book =
| to handle enterApplication
|   createFile "opened"
|   closeFile "opened"
|   sysChangesDB = false
|   send exit
| end
END
first/bin/makebook books/next.vlk next.txt
desktop-file-validate first/share/applications/*.desktop
gio open books/next.vlk | cat  # which waits for the reader, too
rm books/opened || fail "a double click opens no book"

prefix="$home/my programs"
mv "$home/first" "$prefix"
PATH=$prefix/bin:$PATH

# Who starts it for the first time, and without a book, reads a copy of the sample that is his own.
vellumia & reader=$!
for _ in {1..300}; do [ -e data/Vellumia/sample/planets.vlk ] && break; sleep 0.1; done
kill $reader; wait $reader || true
rm -f run/$reader.socket  # it may have ended before it could hear that it shall
cmp data/Vellumia/sample/planets.vlk "$prefix/share/vellumia/planets.vlk" || fail "the first start has no book"
[ -w data/Vellumia/sample/flight.avi ] || fail "its film is missing"

cat >tour.txt <<END
script of this book =
| to handle enterApplication
|   sysSuspend = false
|   go to page "Sight and sound" of book "C:$prefix/share/vellumia/planets.vlk"
|   createFile "C:$home/seen"
|   writeFile mmIsOpen of clip "flight" && sortList("b,a") && (printerFonts("") is not null) to "C:$home/seen"
|   closeFile "C:$home/seen"
|   run "books/next.vlk"
|   sysChangesDB = false
|   send exit
| end
END
makebook tour.vlk tour.txt
bookinfo --codepage 1250 tour.vlk
bookinfo --check tour.vlk | grep -F 'code page 1250' >/dev/null || fail "the book hasn't got its code page"
LD_DEBUG=files LD_DEBUG_OUTPUT=loaded timeout 120 vellumia tour.vlk | cat
[ "$(<seen)" = "true a,b true" ] || fail "the tour has seen: $(<seen)"
[ -e books/opened ] || fail "a book has started no other"
! ls run/*.socket 2>/dev/null || fail "readers have left their sockets"

for library in vlrun vl90enu1 vlplatformmedia vlplatformprinters vldlg; do
    grep -qF "calling init: $prefix/lib/vellumia/lib$library.so" loaded.* || fail "$library was not loaded from the prefix"
done
! grep -F "$2" loaded.* || fail "the reader has used the build folder"
! find "$prefix" | grep -E '/(test-|bench-|scenarios$|libgauge|libcounter)' || fail "tests have been installed"
# An empty part of such a path would be the current folder.
! readelf -d "$2"/bin/* "$prefix"/lib/vellumia/* 2>/dev/null | grep RUNPATH | grep -vF '[$ORIGIN]' ||
    fail "these look for libraries elsewhere than in their own folder"
! find "$prefix" -xtype l | grep . || fail "these links lead nowhere"
