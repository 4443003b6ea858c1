#!/usr/bin/env bash
# guide.sh PROGRAMS: runs the examples of docs/books.md, docs/recipes.md and docs/reference/internet.md with the programs in
# that folder.
#
# The blocks marked "book" are one text for makebook; guide.txt uses the book that comes of it. Each block marked
# "script" is a text of its own, and stands in a folder with what the examples need.
set -euo pipefail
programs=$1
here=$(dirname "$(realpath "$0")")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
export VELLUMIA_HOME=$work/home LC_ALL=C.UTF-8

mkdir "$work/examples"
awk -v folder="$work/" '
    FNR == 1 { name = FILENAME; gsub(/.*\/|\.md/, "", name) }
    /^```/ { kind = substr($0, 4); text = folder "examples/" name "-" FNR ".txt"; next }
    kind == "book" { print > (folder "hello.txt") }
    kind == "script" { print > text }
' "$here"/../../docs/{books,recipes,reference/internet}.md

cp "$here/../../docs/sample.jpg" "$work"
# A service may start it that doesn't want to know how programs end.
env --ignore-signal=CHLD "$programs/makebook" "$work/hello.vlk" "$work/hello.txt"
sed "s|@book@|$work/hello.vlk|" "$here/guide.txt" > "$work/book.txt"
"$programs/scenarios" --jobs 1 "$work/book.txt"

echo > "$work/empty.txt"
"$programs/makebook" "$work/other.vlk" "$work/empty.txt"
convert -size 32x32 xc:red "BMP3:$work/red.bmp"
cp "$programs/../samples/years.wav" "$work/rain.wav"
cp "$programs/../samples/flight.avi" "$work/flight.mp4"
# Where decimals have a comma: what authors copy from the guide has to run there, too. Not in German, of which other tests
# have texts of their own beside the programs.
# And whatever a reader clicks and types in that book, no script of it fails. (A monkey holds no button while a script waits.)
try() {
    mkdir "${1%.txt}"
    cp "$work"/{other.vlk,red.bmp,sample.jpg,rain.wav,flight.mp4} "$1" "${1%.txt}"
    cd "${1%.txt}"
    said=$(env LC_ALL=it_IT.UTF-8 "$programs/makebook" made.vlk "${1##*/}" 2>&1) || { echo "$said"; return; }
    grep -q keyLeftButton "$1" || said=$("$programs/monkey" --seed 5 --events 300 made.vlk 2>&1) || (($? == 77)) \
        || echo "$1: $(tail -n 9 <<< "$said")"
}
export -f try
export work programs
said=$(printf '%s\0' "$work"/examples/*.txt | xargs -0 -n 1 -P 4 bash -c 'try "$1"' -)
[[ -z $said ]] || { echo "$said" >&2; exit 1; }

# refused TEXT COMPLAINT: makebook ends with that complaint, and leaves the old book alone.
refused() {
    printf '%b\n' "$1" > "$work/bad.txt"
    cp "$work/other.vlk" "$work/bad.vlk"
    said=$(timeout 60 "$programs/makebook" "$work/bad.vlk" "$work/bad.txt" 2>&1) && said="nothing"
    [[ $said == "$work/bad.txt:$2"*"$work/bad.vlk is as it was." ]] && cmp "$work/other.vlk" "$work/bad.vlk" || { echo "of '$1' makebook said: $said" >&2; exit 1; }
}
refused 'if true\n\nend\nscript of this page =\n| to handle a\n|   x = = 2\n| end' "6: at '=': Syntax error."
refused 'script of this page =\n| to get a\n|   if true\n|   return 1\n| end\n| to get b\n| end' "2: What begins here is not complete."
refused 'script of this page =\n| to handle a\n| end\n| to handle b\n|   if true\n| end' "4: What begins here is not complete."
refused 'x = 1 \\\n  + 2\nstep n from 1 to 2\n  x = n' "3: What begins here is not complete."
refused 'script of this page =\n| to get a\n|   return 1 + item 2 of q\n| end\n| to handle b\n|   beep 0\n|   x = a()\n| end\nsend b' \
    $'9: Not a number: "".\n    2 - a in Page 1, bad.txt:3\n    6 - b in Page 1, bad.txt:7'
refused 'script of this page =\n| to handle a\n|   lsit = 1 -- of all\n| end\nrequest 1' "3: warning: 'lsit' stands nowhere else."
refused 'system price\nprice = 5\nscript of this page =\n| to handle enterPage\n|   system price\n|   beep price\n| end\nrequest 1' \
    "2: warning: 'price' is empty once the book is opened again."
refused 'x = cuont("a") + cuont("b")\nrequest 1' "1: warning: 'cuont' is a function that no script here has"
refused 'to get a\n  return 5\nend\na() + 1 --> 6\na() --> 6' "5: The value is \"5\", and not \"6\"."
refused 'script of this page =\nto handle a\nend' "1: A text is missing behind the \"=\"."
refused 'script of this page\n| to handle a\n| end' "1: A \"=\" is missing"
refused 'script of this page = "to handle a; reqest ""hi""; end"' "1: at '\"hi\"': Syntax error."
refused 'importGraphic "gone.jpg"' "1: 'gone.jpg' isn't there."
refused 'importGraphic "bad.txt"' "1: 'bad.txt' is no picture that a book takes"
refused 'script of this page =\n| to handle a\n| end\nscript of this page =\n| to handle b\n| end\nto handle c\nend\nrequest 1' \
    $'4: warning: this takes away the script of bad.txt:2. An object has only one.\n'"$work/bad.txt:9: This opens"
library=$(awk '/libc\.so/ { print $6; exit }' /proc/self/maps)
refused "linkDLL \"$library\"\n  int abort()\nend\nget abort()" "4: This has crashed (Aborted)."
# What doesn't compile, and the way out.
while IFS=/ read -r text mend; do refused "$text" "1: $mend"; done << 'END'
if 5 == 6/at '=': Syntax error. '==' is '='.
say "Hello"/at '"Hello"': Syntax error. Here it is 'request x'.
lives--/at the end of the line: Syntax error. It is 'decrement n'.
x = t.length/at '.': Syntax error. Here it is 'charCount(t)'
x = Math.floor(2.5)/at '.': Syntax error. Here it is
if 5 > 3 then beep 1/at 'beep': Syntax error. What follows 'then'
font size of self = 9/at 'size': Syntax error. It is one word: 'fontSize'.
incremnt x by 1/at 'x': Syntax error. Is 'incremnt' misspelt? There is 'increment'.
move self 100,100/at '100': Syntax error. It is written 'move [object] to place'
greet "Ada"/at '"Ada"': Syntax error. 'greet' is no command. A handler is called by 'send greet'
x = (5 + 3/at the end of the line: Syntax error. A bracket isn't closed.
set score = 5/at '=': Syntax error. It is written 'set name to value'
x = item 2 "a,b"/at '"a,b"': Syntax error. A part of a text is 'item 2 of t'
END
# What compiles, and does something in vain.
while IFS=/ read -r text warning; do refused "to handle a\\n$text\\nend\\nrequest 1" "$warning"; done << 'END'
n = 1\nwhile n < 5\nbeep 0\nend/3: warning: this loop never ends: nothing in it changes 'n'.
step n from 1 to 9\nif n = 5\nbreak\nend\nend\nbeep n/4: warning: 'break' leaves the whole handler
while true\nask "?"\nif it is null\nbreak\nend\nend\nbeep 1/8: warning: nothing gets here: 'break' leaves
t = "a"\nget upperCase(t)\nbeep t/3: warning: nobody reads what 'upperCase' answers.
ask "Name?"\nbeep 1/2: warning: nobody reads the answer
beep it/2: warning: nothing is in 'it' here
request "Your name?"\nbeep it/2: warning: 'it' is only "OK" then.
text of field "clock" = 5/2: warning: nothing here is named "clock".
who = 5\ntext of self = "Hello who"/2: warning: nobody reads 'who'.
clicks = clicks + 1\nbeep clicks/2: warning: 'clicks' has no value yet here
b = c = 0\nbeep b/2: warning: the second '=' compares.
send a 1, 2/2: warning: 'a' gets 2 values here, and takes 0.
beep a(1)/2: warning: 'a' answers nothing, as it begins with 'to handle'.
get timerStart("tick", 9000, 1, null)/2: warning: this text is run as script, and has a mistake
step n from 9 to 1\nbeep n\nend/2: warning: this never runs
t = "one\\ntwo"\nbeep t/2: warning: '\n' is shown as it stands.
END
refused 'size of this book = 3000,3000\ndraw button from 0,4000 to 900,4900\nrequest 1' \
    "2: warning: this lies beside the page, which is 3000 wide and 3000 high."
refused 'draw line from 0,0 to 900,900\nfillColor of selection = red\nrequest 1' "2: warning: a line has no inside."
refused 'script of this page =\n| to handle pageLoad\n| end\nrequest 1' "2: warning: nobody sends 'pageLoad'. Here it is 'to handle enterBook'"
refused 'script of this page =\n| to handle a\n  beep 1\n| end' "3: This line has no bar"
refused 'draw button from 0,0 to 900,900\ntextAlignment of selection = middle' \
    "2: at 'middle': \"middle\" is a word of the language. As a name it is written @middle. 'textAlignment' takes 'left'"
refused 'text of "hint" = 5' $'1: error 8151 (Not an object: hint.)\n    Usually a name alone is none: write \'text of field "hint"\'.'
refused 'script of this page =\n| request "Hello"' "2: at 'request': Syntax error. A script is made of handlers"
refused 'script of this page =\n| to handle a\n|   if true\n|     beep 1\n| end' "3: What begins here is not complete."
# Books that aren't there have handlers, too.
others='sysBooks = "other.vlk"\nscript of this page =\n| to handle a\n'
refused 'script of this page =\n| to handle buttonClik\n| end\nrequest 1' "2: warning: 'buttonClik' stands nowhere else. Is it 'buttonClick'?"
refused "$others|   beep itemCuont(\"a,b\")\n| end\nrequest 1" "4: warning: 'itemCuont' is a function that no script here has, and answers null. Is it"
refused "$others|   send tidyUp\n| end\n| to handle tidyUpp\n| end\nrequest 1" "4: warning: 'tidyUp' stands nowhere else. Is it 'tidyUpp'?"
refused 'points of this page = 0\nscript of this page =\n| to handle a\n|   points = 1\n| end\nrequest 1' \
    "4: warning: 'points' is a variable of this handler alone."
refused 'to handle a\n  score = 0\nend\nto handle b\n  score = score + 1\n  beep score\nend\nrequest 1' \
    "5: warning: 'score' is a variable of this handler alone. Is \"system score\" missing?"
refused 'system lives\nscript of this page =\n| to handle a\n|   decrement lives\n|   beep lives\n| end\nrequest 1' \
    "4: warning: 'lives' is a variable of this handler alone."
refused 'get ask("Name?")\nrequest 1' "1: warning: 'ask' is no function, and answers null. Here it is 'ask \"Name?\"'"
refused 'color of this page = red\nrequest 1' "1: warning: 'color' is no property of the system. Here it is 'fillColor of self = red'"
refused 'x = 7\nif x > 5 && x < 9\nend' "2: warning: '&&' joins texts."
refused 'to handle tick\nend\nto handle a\n  tick\nend' "4: at the end of the line: Syntax error. A handler is called by 'send tick'."
refused 'to handle a\n  beep lives + lives\nend\nsend a' $'2: warning: \'lives\' has no value: nothing in this handler gives it one. From elsewhere it comes as \'lives of this book\'.\n'"$work/bad.txt:"$'4: Not a number: lives.\n    2 - a in Page 1, bad.txt:2\n    \'lives\' has no value there'
refused 'draw field from 0,0 to 900,900\nname of selection = "hint"\nto handle a\n  hint = 5\nend\nrequest 1' \
    "4: warning: 'hint' is a variable of this handler, which doesn't read it. Is 'text of field \"hint\"' meant?"
refused 'to handle a\n  ask "Name?"\n  name = it\nend\nrequest 1' "3: warning: this gives the script's own object another name."
refused 'to handle keyDown k\n  if k = "a"\n  end\nend\nrequest 1' "2: warning: a key is a number"
refused 'draw button from 10,10 to 100,40\nrequest 1' "1: warning: this is hardly to be seen"
refused 'script of this page =\n| to handle button click\n| end\nrequest 1' "2: warning: this message is written as one word: 'buttonClick'."
refused 'script of this page =\n| to handle onClick\n| end\nrequest 1' "2: warning: 'onClick' is no message of the system. Here it is 'to handle buttonClick'"
refused 'draw button from 0,0 to 900,900\nscript of selection =\n| to handle enterPage\n| end\nrequest 1' "3: warning: only pages hear of 'enterPage'."
refused 'to get dice\n  return 6\nend\nto handle a\n  beep dice\nend\nrequest 1' "5: warning: 'dice' is a function: write 'dice()'."
refused 'to get dice\n  return 6\nend\nsend newPage\nrequest dice()' "5: warning: 'dice' stands in the script of another page, and answers null here."
refused 'script of this page =\n| to handle leavePage\n|   break to system\n| end\nsend newPage' "5: A handler has ended this"
refused 'script of this page =\n| to handle a\n|   request 1\n| end\nsend a' $'5: This opens a dialog, and nobody is there to answer it: 1\n    2 - a in Page 1, bad.txt:3'
refused 'script of this page =\n| to handle a\n|   send a\n| end\nsend a' "5: Calls to handlers are nested too deeply."
(($(wc -l <<< "$said") < 30))
refused 'script of this page =\n| to handle a\n|   z = null; script of self = "-- new" & CRLF & script of self\n|   x = 1 / z\n| end\nsend a' \
    $'6: Not a number: "".\n    4 - a in Page 1'
refused 'sysSuspend = false\ngo to page 99\nsysSuspend = true\nrequest sysErrorNumber' "4: This opens a dialog, and nobody is there to answer it: 8011"
refused 'sysSuspend = false\ngo to page 99\nsysSuspend = true\nrequest 1' \
    $'2: warning: this has left error 8011 (Cannot find page number 99.). Usually the book has fewer pages.\n'"$work/bad.txt:4: This opens a dialog, and nobody is there to answer it: 1"
refused 'local x -- "a number"\nput 5 into x -- it\nrequest x' "3: This opens a dialog, and nobody is there to answer it: 5"
refused 'date = 7\nput 8 after date\nrequest date' "3: This opens a dialog, and nobody is there to answer it: 78"
refused 'h = “a -- b”; i = 5; put 3 into item 2 of g\nrequest i & g' "2: This opens a dialog, and nobody is there to answer it: 5,3"
refused 'caption of this book = "K\xf6ln"' "1: This is not UTF-8."
refused 'caption of this book = "a"\ncaption of this book = "Łódź"' "2: Code page 1252"

# A text may come through a pipe. Files lie in the current folder then.
(cd "$work" && "$programs/makebook" piped.vlk <(echo 'importGraphic "red.bmp"; name of this page = "from a pipe"'))
grep -q "from a pipe" "$work/piped.vlk"

# What another book may have is no mistake.
printf 'script of this page =\n| to handle a\n|   sysBooks = "hello.vlk"\n|   send note tax(5)\n| end\n' > "$work/uses.txt"
[[ -z $("$programs/makebook" "$work/uses.vlk" "$work/uses.txt" 2>&1) ]]

[[ -z $("$programs/makebook" "$work/right.vlk" "$here/right.txt" 2>&1) ]]

# Books of one folder find each other wherever it is brought, and whatever letters the name of the temporary folder has.
mkdir "$work/made" "$work/für kurze Zeit, на час"
echo 'name of this page = "far"' > "$work/made/far.txt"
echo 'new viewer; name of it = "v"; defaultPage of viewer "v" = page 1 of book "far.vlk"' > "$work/made/near.txt"
for book in far near; do TMPDIR="$work/für kurze Zeit, на час" "$programs/makebook" "$work/made/$book.vlk" "$work/made/$book.txt"; done
mv "$work/made" "$work/moved"
refused 'request name of defaultPage of viewer "v" of book "moved/near.vlk"' "1: This opens a dialog, and nobody is there to answer it: far"

# Who gets the book learns nothing of the folder in which the files of its clips lay.
echo "new clip from \"$work/sample.jpg\"" > "$work/clip.txt"
"$programs/makebook" "$work/clip.vlk" "$work/clip.txt"
[[ $(strings "$work/clip.vlk" | grep 'sample.jpg') == sample.jpg ]]

# A shared script has its own file and line.
printf 'to handle a\n  middle = 1\nend\n' > "$work/node.txt"
echo 'import sharedScript resource "node.txt" as "node"' > "$work/bad.txt"
said=$("$programs/makebook" "$work/bad.vlk" "$work/bad.txt" 2>&1) && exit 1
[[ $said == "$work/node.txt:2: at 'middle'"* ]]

# The book keeps its script, whatever it says to readers who leave it. A link to it stays, and so does who may read it.
touch "$work/kept.vlk"
chmod 640 "$work/kept.vlk"
ln -s kept.vlk "$work/link.vlk"
for how in yes ask; do
    printf 'sysSuspendMessages = true\nscript of this book = "to handle exit; get my_%s; end"\nsaveOnClose of this book = "%s"\n' $how $how > "$work/kept.txt"
    timeout 60 "$programs/makebook" "$work/link.vlk" "$work/kept.txt"
    grep -q my_$how "$work/kept.vlk"
done
[[ $(stat -c %a "$work/kept.vlk") == 640 ]]

# Nor does it take the place of a photo whose name stands first by mistake.
"$programs/makebook" "$work/sample.jpg" "$work/kept.txt" 2> /dev/null && exit 1
cmp "$work/sample.jpg" "$here/../../docs/sample.jpg"

# What a reader writes into the book that he has open isn't lost.
QT_QPA_PLATFORM=offscreen "$programs/vlshellr" "$work/kept.vlk" & reader=$!
until [[ $(readlink /proc/$reader/fd/*) == *kept.vlk* ]]; do sleep 0.1; done
said=$(timeout 60 "$programs/makebook" "$work/kept.vlk" "$work/kept.txt" 2>&1) && made=yes || made=no
kill $reader
[[ $made == no ]]
[[ $said == *"Close it there first."* ]]

# Who ends makebook alone, as an editor does or a time limit, ends all of it.
echo 'createFile "begun"; while true; x = 1; end' > "$work/endless.txt"
mkdir "$work/running"
TMPDIR=$work/running "$programs/makebook" "$work/endless.vlk" "$work/endless.txt" & maker=$!
until [[ -e $work/begun ]]; do sleep 0.1; done
reader=$(pgrep -P $maker)
kill -KILL $maker
while [[ $(ps -o stat= -p "$reader") == [^Z]* || $(ls "$work/running") ]]; do sleep 0.1; done

# Who has no room for books hears of it.
said=$(ulimit -f 4; timeout 60 "$programs/makebook" "$work/full.vlk" "$work/kept.txt" 2>&1) && exit 1
[[ $said == *"Is the disk full?"* ]]
said=$(TMPDIR=$work/gone timeout 60 "$programs/makebook" "$work/full.vlk" "$work/kept.txt" 2>&1) && exit 1
[[ $said == "$work/gone/"*"Is the disk full?"* ]]
if unshare -rm mount -t tmpfs none "$work" 2> /dev/null; then
    said=$(unshare -rm bash -c 'mount -t tmpfs -o size=300k none "$1/home" && TMPDIR=$1/home "$2/makebook" "$1/full.vlk" "$1/kept.txt"' \
        - "$work" "$programs" 2>&1) && exit 1
    [[ $said == "Not enough room on disk."* ]]
fi

# Long ones: a statement of 6000 numbers, and a script of 3000 lines.
echo "put $(seq -s , 6000) into all; request itemCount(all)" > "$work/long.txt"
said=$(timeout 60 "$programs/makebook" "$work/long.vlk" "$work/long.txt" 2>&1) && exit 1
[[ $said == *"to answer it: 6000"* ]]
{ echo "script of this page ="; echo "| to handle a"; for n in {1..3000}; do echo "|   x = $n"; done; echo "| end"; } > "$work/long.txt"
timeout 60 "$programs/makebook" "$work/long.vlk" "$work/long.txt"
sed -i 's/x = 3000$/x = = 3000/' "$work/long.txt"
said=$(timeout 60 "$programs/makebook" "$work/long.vlk" "$work/long.txt" 2>&1) && exit 1
[[ $said == "$work/long.txt:3002: at '=': Syntax error."* ]]
