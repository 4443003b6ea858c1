// sweeps NAME: runs that sweep (sweep.h) and prints what it has found wrong. Answers 0 when there is nothing.

#include "tests/sweeps/sweep.h"

#include "pcode/propertyrows.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tools/sanitizers.h"
#include "tools/surroundings.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iostream>

namespace fs = std::filesystem;

namespace sweeps {
namespace {

// Set by runSweep() before the first file is copied. It is also the current directory, so scripts
// can name the files in it without a path.
fs::path folder;
// The name of the copy that is open now, from which saveAndReopen() makes the next one.
std::string bookOnShow;
// Script expressions, filled while the first book is made. They stay good in each copy because
// they go by id and end in this book or in a page's name.
std::vector<std::string> objects;
// Never set back, so callers compare the count before and after.
int boxes = 0;
bool hasFailed = false;

// The statements make it and name it "o". From then on it goes by its id, so that its name may change.
void addObject(const std::string& objectClass, const std::string& making, const std::string& container = "this book")
{
    // Statements that fail have been reported by run(), and no object is added for them.
    if (run(making))
        objects.push_back(objectClass + " id " + evaluate("idNumber of " + objectClass + " \"o\"").value_or("") + " of "
                          + container);
}

// What the statements leave selected, behind a second object on a page of their own.
void addGraphic(const std::string& objectClass, const std::string& making)
{
    // The page is named after the class, which lets other sweeps go to the page "field" or to that
    // of any class drawn here.
    const std::string page = '"' + objectClass + '"';
    addObject(objectClass,
              "send newPage; name of this page = " + page + ';' + making
                  + "; if selection is not null; name of selection = \"o\"; end;"
                    "draw line from 0,0 to 90,90; selection = null",
              "page " + page);
    const std::string& object = objects.back();
    // The pixels with the object on show. If they are the same once it is hidden, it drew nothing;
    // the line behind it is there in both.
    const auto shown = TestPixels(mainFrame()).pixels;
    if (!execute("hide " + object))
        return;  // a hotword, which its text shows
    if (TestPixels(mainFrame()).pixels == shown)
        fail("nothing shows of " + object);
    // The book is saved later with the object as it is now, so it must be visible again.
    run("show " + object);
}

void addResources()
{
    using namespace std::literals;
    fs::copy_file(SOURCE_FOLDER "/tests/filter/files/plain.bmp", folder / "plain.bmp");
    fs::copy_file(SOURCE_FOLDER "/tests/filter/files/table.ico", folder / "table.ico");
    fs::copy_file(SOURCE_FOLDER "/tests/platform/files/drawing-shapes.wmf", folder / "shapes.wmf");
    std::ofstream(folder / "shared.txt") << "to handle nothing; end";
    // The literal is a string_view because the data has zero bytes, at which a plain C string
    // would end.
    std::ofstream(folder / "two.pal") << "RIFF\x18\0\0\0PAL data\x0C\0\0\0\0\3\2\0\1\2\3\0\4\5\6\0"sv;
    // Two files, as the clip is made from the first and the sample for mmSource in properties.cpp
    // changes it to the second.
    for (const char* const name : {"a.wav", "b.wav"})  // a second of 100 samples
        std::ofstream(folder / name) << "RIFF\x88\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0d\0\0\0d\0\0\0\1\0\x08\0datad\0\0\0"sv
                                     << std::string(100, 'z');
    // The first pair spells out its type and the others are converted to it.
    for (const auto& [type, file] : {std::pair{"bitmap"s, "plain.bmp"},
                                     {"icon", "table.ico"},
                                     {"palette", "two.pal"},
                                     {"sharedScript", "shared.txt"}})
        addObject(type, "import " + type + " resource \"" + file + "\" as \"o\"");
    addObject("clip", "new clip from \"a.wav\"; name of it = \"o\"");
}

void addGraphics()
{
    // The comparison relies on the order of ClassKind: what comes after Line is left to the calls
    // below. Classes drawn with two points get "from 300,300 to 3000,1500", the others a third
    // point, 900,1500.
    for (const auto& [word, facts] : drawnClasses())
        if (facts.kind <= ClassKind::Line)
            addGraphic(word,
                       "draw " + word + " from 300,300 to 3000,1500" + (facts.draw == TwoPoints ? "" : " to 900,1500"));
    for (const std::string other : {"button", "stage"})
        addGraphic(other, "draw " + other + " from 300,300 to 3000,1500");
    addGraphic("paintObject", "importGraphic \"plain.bmp\"");
    addGraphic("picture", "importGraphic \"shapes.wmf\"");
    run("linkDLL \"GAUGE.DLL\"; LONG DllRegisterServer(); end; get DllRegisterServer(); add extension \"Test.Gauge\"");
    addGraphic("gauge", "draw gauge from 300,300 to 3000,1500");
    // Grouping leaves the group selected, and that is what addGraphic() then names "o".
    addGraphic("group", "draw button from 300,300 to 900,900; draw field from 0,0 to 900,900; select all; send group");
    addGraphic("comboBox", "draw comboBox from 300,300 to 3000,700; dropDownItems of selection = \"b\" & CRLF & \"a\"");
    const std::string lines = " = \"one two\" & CRLF & \"three\" & CRLF & \"four\" & CRLF & \"five\"";
    const std::string field = "draw field from 300,300 to 3000,600; text of selection" + lines;
    addGraphic("field", field);
    // Gives the hotword its name itself and ends with nothing selected, so that addGraphic()
    // doesn't name the field "o" as well.
    addGraphic("hotword",
               field + "; select word 2 of text of selection; send createHotword; name of hotword id 1 = \"o\";"
                   + "focus = null; selection = null");
    // Goes past addGraphic() because it is drawn on a background, while its text belongs to the
    // page in front.
    addObject("recordField",
              "send newBackground; name of this page = \"recordField\"; send background;"
              "draw recordField from 300,300 to 3000,600; name of selection = \"o\"; draw line from 0,0 to 90,90;"
              "send foreground; text of recordField \"o\""
                  + lines,
              "page \"recordField\"");
}

// Saves first.vlk, the pattern for the copies that the sweeps work on. The resources come first so
// that later objects can use them.
void makeFirstBook()
{
    objects = {"this book", "page id 0", "background id 0"};
    addResources();
    addObject("viewer", "new viewer; name of it = \"o\"; defaultPage of it = \"Page id 1\"");
    run("send newBackground");
    addGraphics();
    run("go to page 1; save as \"first.vlk\", true");
}

// Under a new name nothing can come from a book that is still in memory.
void openCopyOf(const std::string& book)
{
    // Counts through the whole run: 1.vlk, 2.vlk and so on, so no name comes twice.
    static int copies = 0;
    const std::string copy = std::to_string(++copies) + ".vlk";
    fs::copy_file(folder / book, folder / copy);
    run("sysChangesDB = false; go to page 1 of book \"" + copy + '"');
    bookOnShow = copy;
}

void runSweep(void (&sweep)())
{
    folder = fs::path(std::getenv("VELLUMIA_HOME")) / "books";
    fs::create_directory(folder);
    SetCurrentDirectory("C:" + folder.string());
    // Gives each question its usual answer, so that no box waits for a user, and counts it for
    // boxesShown().
    TestAnswer([](const TestQuestion& question) {
        boxes++;
        return question.usual;
    });
    TestClock(0);
    // Called only from the loops of dialogs and from sleeps, for the sweep never returns to the reader's own loop.
    TestWhenIdle([] {
        // Escape ends a look at files; another dialog that is active gets a cancel. Without this a
        // statement that opens a dialog would hold up the sweep.
        if (TestLookAtFiles()) {
            TestKey(VK_ESCAPE, true);
            TestKey(VK_ESCAPE, false);
        } else if (const HWND dialog = GetActiveWindow(); dialog != mainFrame())
            PostMessage(dialog, WM_COMMAND, IDCANCEL, 0);
    });
    makeFirstBook();
    openFreshBook();
    sweep();
    // Ends the process at once with the failure, without flushing any streams. The reasons are not
    // lost, since fail() flushes after each line.
    if (hasFailed)
        _exit(EXIT_FAILURE);
    openFreshBook();
}

}

std::vector<PropertyRow> objectProperties()
{
    std::vector<PropertyRow> all;
    for (const pcode::PropertyRow& row : pcode::propertyRows)
        if (row.access != pcode::Access::None)
            all.push_back({row.name.data(), row.type, mayBeSet(row.access)});
    return all;
}

std::vector<PropertyRow> systemProperties()
{
    using namespace pcode::type;
    return {
#define SYSTEMPROPERTY(number, name, type, access, ...) {#name, type, mayBeSet(pcode::Access::access)},
#include "pcode/systemproperties.def"
    };
}

std::map<std::string, ClassFacts> drawnClasses()
{
    std::map<std::string, ClassFacts> all = {{"gauge", {.kind = ClassKind::Extension}}};
// Setting bit 0x20 makes an ASCII capital small, so a word such as "Field" is stored as "field",
// the way scripts here write it.
#define CLASS(number, name, word, kind, ...) \
    if (isDrawn(ObjectClass::name) && ClassKind::kind != ClassKind::Embedded) \
        all[char(word[0] | 0x20) + std::string(word + 1)] = factsOf(ObjectClass::name);
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"
    return all;
}

// A view of the shared list, good as long as nothing is added; that happens only in
// makeFirstBook(), before the sweep starts.
std::span<const std::string> objectOfEachClass() { return objects; }

void openFreshBook() { openCopyOf("first.vlk"); }

// After either way of saving, a copy of the saved file is opened under a new name, so that what is
// read next comes from the disk and not from the book in memory.
void saveAndReopen(Saving how)
{
    run(how == Saving::Changes ? "save changes to this book" : "save as \"whole.vlk\", true");
    openCopyOf(how == Saving::Changes ? bookOnShow : "whole.vlk");
}

int boxesShown() { return boxes; }

// Notes the fault and lets the sweep go on, so that one run reports as many as it can.
void fail(const std::string& reason)
{
    std::cout << reason << std::endl;
    hasFailed = true;
}

// For statements that have to succeed. Where a refusal is a fair answer, call execute() instead.
bool run(const std::string& statements)
{
    if (execute(statements))
        return true;
    fail(statements + ": " + lastErrorText());
    return false;
}

}

int main(int argc, char** argv)
{
    using namespace sweeps;
    const std::map<std::string, void (*)()> all = {
        {"answers", answerProperties},
        {"properties", keepProperties},
        {"system-properties", keepSystemProperties},
        {"bad-properties", giveBadValuesToProperties},
        {"bad-functions", giveBadValuesToFunctions},
        {"bad-statements", giveBadValuesToStatements},
        {"reference", checkReference},
        {"write-reference", writeReference},
        {"outside", changeNoFileFromInside},
    };
    // Without exactly one argument an empty name is looked up, which isn't in the map, and the
    // usage is printed.
    const auto sweep = all.find(argc == 2 ? argv[1] : "");
    if (sweep == all.end()) {
        std::cerr << "usage: sweeps NAME\n";
        return EXIT_FAILURE;
    }
    useTestSurroundings();
    return runInNewBook(argv, [&] { runSweep(*sweep->second); }) ? EXIT_SUCCESS : EXIT_FAILURE;
}
