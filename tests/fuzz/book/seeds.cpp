// The good books that the damaged ones come from. Each has one topic, so that a run is short and a wrong byte is likely
// to lie in something that the run looks at.

#include "tests/fuzz/book/book.h"

#include "tools/driving/driving.h"

#include <unistd.h>

#include <fstream>
#include <iostream>
#include <sstream>

namespace fs = std::filesystem;
using namespace std::literals;

namespace fuzz {
namespace {

// A line is one request. Scripts are next to empty: damaged code is the matter of the target "machine".
constexpr struct {
    // Serves twice: with ".vlk" added it is the file name of the seed, and it is put between
    // quotes in a request. So it must be unique in the table, for the copy of "empty.vlk" fails on
    // a name that exists, and it can hold no quote.
    const char* name;
    // The text starts with the line break after the opening bracket, which makeSeeds skips. Each
    // line is executed on its own, so a request can't run over two lines. The selection carries
    // over from line to line, as in "buttons", while "values" sets o anew on its second line. A
    // bracket followed directly by a quote would end the raw string early.
    const char* requests;
} seeds[] = {
    {"shapes", R"(
draw rectangle from 60,60 to 600,500; name of selection = "r"; pattern of selection = 7; lineStyle of selection = "dashed"
draw roundedRectangle from 700,60 to 1400,500; transparent of selection = true; rgbFill of selection = 9,200,30
draw ellipse from 1500,60 to 2100,500; drawDirect of selection = false; lineStyle of selection = 4
draw line from 60,600 to 600,1000; lineEndStyle of selection = "openHead,solidTail"
draw polygon from 1000,800 to 1200,1000
draw arc from 1500,600 to 2100,1000 to 1600,1000)"},
    {"paths", R"(
draw irregularPolygon from 60,60 to 900,500 to 300,900 to 100,400
draw angledLine from 1000,60 to 2000,500 to 1200,700; lineEndStyle of selection = "filledHead,openTail"
draw curve from 60,900 to 900,1400 to 1200,900 to 600,600
draw pie from 1500,600 to 2100,1400 to 1600,1400; drawDirect of selection = false)"},
    {"groups", R"(
draw button from 60,60 to 900,400; borderStyle of selection = "radioButton"; caption of selection = "&One"
draw button from 60,500 to 900,900; borderStyle of selection = "radioButton"; checked of selection = true
select all; send group; autoRadioButtons of selection = true; name of selection = "inner"
draw field from 1000,60 to 2000,900; text of selection = "text"; select all; send group; mine of selection = 1
draw rectangle from 60,1000 to 2000,1400; hide selection)"},
    {"buttons", R"(
import bitmap resource "table.bmp" as "b"; import icon resource "small.ico" as "i"
import cursor resource "small.cur" as "c"; useChromaKey of bitmap "b" = true
draw button from 60,60 to 1000,800; caption of selection = "a &b" & CRLF & "c"; normalGraphic of selection = bitmap "b"
invertGraphic of selection = icon "i"; disabledGraphic of selection = cursor "c"; fontFace of selection = "Arial"
draw button from 1100,60 to 2000,800; borderStyle of selection = "checkBox"; checkedGraphic of selection = icon "i"
checked of selection = true; stretchGraphic of selection = true; dragImage of selection = cursor "c"
noDropImage of selection = bitmap "b"; defaultAllowDrag of selection = true)"},
    {"text", R"(
import bitmap resource "table.bmp" as "b"; draw field from 60,60 to 2000,1400; borderStyle of selection = "scrolling"
text of field id 0 = "one two three" & CRLF & CRLF & "four" & tab & "5.5 and some more to wrap" & CRLF & "six"
activated of field id 0 = false; indents of field id 0 = 60,120,60; fontFace of word 1 of text of field id 0 = "Courier New"
fontStyle of word 3 of text of field id 0 = "superscript,bold"; rgbStroke of word 4 of text of field id 0 = 255,0,0
select word 2 of text of field id 0; send createHotword; select word 6 of text of field id 0; send createHotword
focus = null; name of hotword id 1 = "h"; hotwordStyle of hotword id 1 = "frame"; goal of hotword id 2 = "there"
script of hotword id 1 = "notifyAfter enterPage; end"; insert graphic bitmap "b" after word 4 of text of field id 0)"},
    {"lists", R"(
draw field from 60,500 to 1000,1400; fieldType of selection = "multiSelect"; baselines of selection = true
text of field id 0 = "a" & CRLF & "b" & CRLF & "c"; selectedTextlines of field id 0 = "1,3"
draw comboBox from 60,60 to 2000,400; dropDownItems of selection = "b" & CRLF & "a"; selectedItem of selection = 2
draw field from 1100,500 to 2000,1400; fieldType of selection = "singleLineWrap"; text of selection = "one line")"},
    {"records", R"(
send background; draw recordField from 60,60 to 2000,700; name of selection = "a"; fontSize of selection = 8
draw recordField from 60,800 to 2000,1400; name of selection = "b"; activated of recordField "a" = false
send foreground; name of this page = "first"
text of recordField "a" = "one two"; select word 2 of text of recordField "a"; send createHotword; focus = null
send newPage; text of recordField "a" = "three"; fontStyle of char 2 of text of recordField "a" = "italic"
text of recordField "b" = "four"; header of this book = "~P"; printerStyle = "columns"; printerFields = "a,b")"},
    {"pages", R"(
name of this page = "a"; name of this background = "b"; send newPage; name of this page = "c"; send newBackground
skipNavigation of this page = true; import bitmap resource "table.bmp" as "b"; backdrop of this background = bitmap "b"
backdropStyle of this background = "tiled"; size of this background = 1500,1200; pattern of background "b" = 9
draw rectangle from 60,60 to 900,900; drawDirect of selection = false; selection = null
storeImage of this page = true; store pageImage)"},
    {"pictures", R"(
importGraphic "table.bmp"; position of selection = 60,60; useChromaKey of selection = true
importGraphic "runs.bmp"; position of selection = 900,60
importGraphic "small.wmf"; bounds of selection = 60,700,1000,1400)"},
    {"media", R"(
draw stage from 60,60 to 2000,1400; preEffect of selection = "wipe left"; borderWidth of selection = 90
new clip from "a.wav"; name of it = "a"; mmBeginPoint of clip "a" = 100; HDMediaPath of this book = "one,two"
import palette resource "two.pal" as "p"; palette of this book = palette "p"; import font resource "a.ttf" as "f")"},
    {"viewers", R"(
import menuBar resource "a.mnu" as "m"; menuBar of mainWindow = menuBar "m"; import icon resource "small.ico" as "i"
icon of mainWindow = icon "i"; new viewer; name of it = "v"; defaultPage of it = "Page id 0"; caption of it = "c"
menuBar of viewer "v" = menuBar "m"; mine of viewer "v" = 1; script of viewer "v" = "to handle a; end"
new viewer; defaultType of it = "child"; tile of it = "left"; defaultPage of it = "Page id 0"; autoShow of it = true)"},
    {"scripts", R"(
import sharedScript resource "shared.txt" as "s"; script of this book = "to handle a; end; to get b; return 1; end"
draw rectangle from 60,60 to 900,900; sharedScript of selection = sharedScript "s"
script of selection = "notifyBefore enterPage; end; notifyAfter a; end"
draw ellipse from 1000,60 to 2000,900
s = null; step i from 1 to 40; s = s & "to handle d" & i & "; end" & CRLF; end; script of selection = s
script of this page = "to handle a; end"; sharedScript of this background = sharedScript "s")"},
    {"values", R"(
draw rectangle from 60,60 to 900,900; o = selection; word1 of o = "text"; long1 of o = 70000; real1 of o = 1.5 * 3
o = selection; page1 of o = this page; object1 of o = o; list1 of o = bounds of o; color1 of o = fillColor of o
local a[2][2]; a[1][2] = "x"; a[2][1] = 2.5; array1 of this page = a; local long b[]; b[3] = 4; array2 of this book = b
s = "0123456789"; step i from 1 to 9; s = s & s; end; large of this background = s; caption of this book = "c")"},
    {"control", R"(
add extension "Test.Gauge"
draw gauge from 60,60 to 2000,700; extLevel of selection = 50; extCaption of selection = "c")"},
};

// Puts the files that the requests import next to the books. The requests give bare names, so the
// folder has to be the reader's current one. "empty.vlk" is not made here and must be there
// already.
void writeFiles(const fs::path& folder)
{
    // The suffix sv takes the length from the literal. Without it the text would end at the first
    // zero, after one byte.
    constexpr auto icon = "\1\0\1\1\2\0\1\0\1\0\x38\0\0\0\x16\0\0\0\x28\0\0\0\1\0\0\0\2\0\0\0\1\0\1\0"sv;
    // Shared by the icon and the cursor, which differ only in the four bytes put before it. The
    // zeros come from counted strings, as a plain literal added with + would stop at its first
    // zero. This adds 28 + 3 + 9 = 40 bytes to the head.
    const std::string iconBytes = std::string(icon) + std::string(28, 0) + "\xFF\xFF\xFF" + std::string(9, 0);
    // A literal with zeros inside needs the suffix s, and one suffix is enough for neighbouring
    // literals, which the compiler joins first. Take care with letters after an escape: \x
    // swallows every hex digit that follows, while an octal one ends after three digits or at the
    // first character that is not octal, so "\0d" is a zero and a d.
    const std::pair<const char*, std::string> files[] = {
        {"small.ico", "\0\0\1\0"s + iconBytes},
        {"small.cur", "\0\0\2\0"s + iconBytes},
        {"shared.txt", "to handle a; end; notifyAfter enterPage; end"},
        {"two.pal", "RIFF\x18\0\0\0PAL data\x0C\0\0\0\0\3\2\0\1\2\3\0\4\5\6\0"s},
        {"a.wav",
         "RIFF\x88\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0d\0\0\0d\0\0\0\1\0\x08\0datad\0\0\0"s + std::string(100, 'z')},
        {"a.mnu",
         "\0\0\0\0\0\0\0\0\0\0\x1C\0\x2F\0\0\0\x39\0\0\0\0\0\0\0\x90\0Old\0\x80\0\7\0Turn\0\1\0\0\0\7\0\x71\0\0\0\0\0\1"
         "\0\0\0E"
         "\0\0\0\7\0last\0"s},
        // Nothing but its name.
        {"a.ttf", "\0\1\0\0\0\1\0\0\0\0\0\0name\0\0\0\0\0\0\0\x1C\0\0\0\x13\0\0\0\1\0\x12\0\1\0\0\0\0\0\1\0\1\0\0F"s},
        // An ellipse in a window of 100 by 100.
        {"small.wmf",
         "\xD7\xCD\xC6\x9A\0\0\0\0\0\0\x64\0\x64\0\x60\0\0\0\0\0\x71\x57\1\0\x09\0\0\3\x18\0\0\0\0\0\7\0\0\0\0\0"
         "\5\0\0\0\x0C\2\x64\0\x64\0\7\0\0\0\x18\4\x5A\0\x5A\0\5\0\5\0\3\0\0\0\0\0"s},
    };
    // Binary mode keeps line break bytes as they are. Each stream is a temporary that closes at
    // the end of its statement, so the files are complete before a request reads them. A file that
    // exists is overwritten.
    for (const auto& [name, bytes] : files)
        std::ofstream(folder / name, std::ios::binary) << bytes;
    // Unlike the files above, these are not overwritten: copy_file throws if the target exists, so
    // the folder must be a fresh one.
    for (const char* const name : {"table.bmp", "runs.bmp"})
        fs::copy_file(fs::path(SOURCE_FOLDER) / "tests/filter/files" / name, folder / name);
}

}

void run(const std::string& statements)
{
    // Coming back from here means success, so callers check nothing.
    if (driving::execute(statements))
        return;
    std::cerr << driving::lastErrorText() << ": " << statements << std::endl;
    // Leaves at once, without destructors or exit handlers, and no stream is flushed, so the
    // message has to be out before.
    _exit(EXIT_FAILURE);
}

// A seed that fails ends the process in run, so `made` hears only of books that were built and
// saved completely.
void makeSeeds(const fs::path& folder, const std::function<void(const std::string& name)>& made)
{
    writeFiles(folder);
    // Once is enough for all seeds, but it must come before the loop, as "control" adds an
    // extension.
    run("linkDLL \"GAUGE.DLL\"; LONG DllRegisterServer(); end; get DllRegisterServer()");
    for (const auto& seed : seeds) {
        const std::string name = seed.name + ".vlk"s;
        // Each seed starts from its own copy, so no book contains what an earlier one did.
        fs::copy_file(folder / "empty.vlk", folder / name);
        run("go to page 1 of book \"" + name + '"');
        // Without the + 1 the first line would be empty and be run as a request. "shapes" gives
        // six lines, and so six requests. The last has no line break, but getline still returns
        // it.
        std::istringstream requests(seed.requests + 1);
        for (std::string line; std::getline(requests, line);)
            run(line);
        // Seeds such as "records" and "pages" end on a later page, so all are brought to the same
        // state: nothing selected, first page. Saving comes before the call of `made`, which can
        // then read the finished book from its file.
        run("selection = null; go to page 1; save changes to this book");
        // The name includes ".vlk" but no folder.
        made(name);
    }
    // Not before the loop is done, since "media" makes its clip from this file.
    fs::remove(folder / "a.wav");  // to open it takes longer than all the rest of a run
}

}
