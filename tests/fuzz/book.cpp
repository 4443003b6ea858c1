// The real reader survives any book. An input is a book's file and one more byte, which chooses what is changed in it.
// The reader goes to the book, shows its pages, finds objects by points, reads every property of every object and
// resource, makes that change, saves, compacts and leaves. Each step may fail; afterwards the book must be gone.
//
//     TMPDIR=/dev/shm build/fuzz/bin/fuzz-book CORPUS -max_total_time=600     # the seeds are made at the start
//     build/fuzz/bin/fuzz-book crash-...                                      # one input, with its steps and errors

#include "tests/fuzz/book/book.h"

#include "base/books/check.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/files.h"
#include "common/guards.h"
#include "pcode/propertyrows.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/test.h"
#include "platform/window.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/startup/startup.h"
#include "runtime/viewers/messageloop.h"
#include "tools/driving/driving.h"

#include <sys/time.h>

#include <algorithm>
#include <csignal>
#include <ctime>
#include <fstream>
#include <iostream>
#include <map>

extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*test)(const uint8_t* data, size_t size));

namespace fs = std::filesystem;
using namespace runtime;
using namespace driving;
using namespace fuzz;

namespace {

// Of the system book. "visit" sends a message with each object that the page on show has, or the book.
constexpr const char* handlers = R"(
to handle visit what, container
  sysSuspend = false
  list = objects of container
  step i from 1 to min(itemCount(list), 12)
    o = item i of list
    if object of o is in "group,field,recordField"
      send visit what, o
    end
    send (what) o
  end
end
to handle visitPage what
  send visit what, this background
  send visit what, this page
end
to handle visitBook what
  sysSuspend = false
  send (what) this book
  list = windows of this book
  kinds = "bitmap,icon,cursor,palette,font,menuBar,sharedScript,clip"
  step i from 1 to itemCount(kinds)
    some = resourceList(item i of kinds, this book)
    step j from 1 to min(itemCount(some), 3)
      push item j of some onto list
    end
  end
  step i from 1 to min(itemCount(list), 12)
    send (what) item i of list
  end
end
to handle look o
  sysSuspend = false
  send ("lookAt" & object of o) o
  names = userProperties of o
  step i from 1 to min(itemCount(names), 12)
    get getProperty(o, item i of names); get getPropertyDimensions(o, item i of names)
  end
  get getHandlerList(o, null); get getHandlerScript(o, "handle a")
end
to handle examinePage
  sysSuspend = false
  send look this page
  send look this background
  send visitPage "look"
  step y from 100 to 1400 by 400
    step x from 100 to 2100 by 500
      get objectFromPoint(x & "," & y)
    end
  end
  send a; get page "c"; get page id 1; get background "b"; get field id 0; get recordField "a"
end
to handle reshape o
  sysSuspend = false
  move o by 30,30; size of o = 700,500; layer of o = 1; vertices of o = vertices of o; name of o = "new"
  select o; send rotateLeft; send flipVertical; send undo; send bold; send undo; send transparent; send undo
  hide o; show o; get createThumbnail(o, "20,20", null); send convertPicture; export graphic from o to "exported.bmp"
end
to handle rewrite o
  sysSuspend = false
  put "more " before word 2 of text of o; fontStyle of word 1 of text of o = "bold"; clear word 3 of text of o
  get textFromPoint("300,200") of o; get graphic of char 4 of text of o; fontSize of o = 14; scroll of o = 1
  select words 2 to 4 of text of o; send italic; send undo; send cut; send paste; send undo; send removeHotword
  richText of o = richText of o; caption of o = "new"; selectedItem of o = 1; dropDownItems of o = "x"; text of o = "y"
end
to handle reassign o
  sysSuspend = false
  mine of o = "new"; word1 of o = null; large of o = "short"; sharedScript of o = null; name of o = "a new name"
  get setHandlerScript(o, "to handle b; end"); script of o = "notifyBefore b; end"; script of o = null
  normalGraphic of o = null; icon of o = null; backdrop of o = null; palette of o = null; fillColor of o = red
end
to handle multiply o
  sysSuspend = false
  get copyObject(o, this page); select o; send duplicate; send undo; send ungroup; get copyObjectProperties(o, o)
end
to handle destroy o
  sysSuspend = false
  get deleteObject(o)
end
to handle useUp o
  sysSuspend = false
  show o; close o; get deleteViewer(o); get resourceUsedBy(o, this book); get GDIhandle(o); installFontResource o
  get mmPlayable of o; get propertyList(o); copy resource o to book "other.vlk"
  export resource o as "exported"; replace resource o with "table.bmp"; remove resource o
end
)";

bool isIdle = false;

// The reader's own loop, until it has nothing to do.
void pump()
{
    for (isIdle = false; !isIdle;)
        PumpMessage();
}

void click(int x, int y)
{
    POINT point{x, y};
    ClientToScreen(mainViewer().hwndClient, &point);
    for (const uint32_t message : {WM_MOUSEMOVE, WM_LBUTTONDOWN, WM_LBUTTONUP})
        TestMouse(message, point.x, point.y);
}

void useMouseAndKeys()
{
    for (const POINT point : {POINT{128, 12}, {20, 40}, {45, 12}, {90, 60}}) {
        click(point.x, point.y);
        for (const int key : {VK_DOWN, VK_BACK, VK_END, VK_NEXT, VK_LEFT, VK_DELETE}) {
            TestKey(key, true);
            TestKey(key, false);
        }
        TestText("x");
        TestKey(VK_TAB, true);
        TestKey(VK_TAB, false);
        pump();
    }
}

// No script: the mouse and the keys.
constexpr const char* changes[] = {
    nullptr,
    R"(send visitPage "reshape"; select all; send alignLeft; send group; send bringToFront; send clear; send undo)",
    R"(search for "four"; search again; send visitPage "rewrite")",
    R"(send visitPage "reassign"; send reassign this page; send reassign this background; send visitBook "reassign")",
    R"(send visitPage "multiply"; select all; send cut; send paste)",
    R"(send visitPage "destroy"; draw field from 0,0 to 900,900; send background; draw recordField from 0,0 to 90,90)",
    R"(send visitBook "useUp"; new viewer; import bitmap resource "table.bmp"; remove extension "Test.Gauge")",
    R"(get copyObject(page 1, page 1); send newBackground; pageNumber of this page = 1; get deleteObject(page 2)
       send selectPage; send cut; send paste; skipNavigation of this page = false; send next; send previous
       sort pages 1 to 2 by text name of this page; go to page "c"; store pageImage; size of this book = 900,900)",
    R"(get copyObject(page 1, page 1 of book "other.vlk"); get copyViewer(viewer id 1); go to page 1 of book "other.vlk"
       import book "damaged.vlk"; get pasteViewer(); go to last page; sysOptimizedSave = false)",
    R"(get createThumbnail(page 1, "40,30", null); if isObject(recordField "b"); start spooler; print 2; end; end)",
};

fs::path folder;
bool tellsSteps = false;

// A wrong byte can turn a script into a loop, which is its right. The user would end it.
std::atomic<uint8_t> scriptsMustEnd;

void allowScriptsSomeTime()
{
    constexpr itimerval someSeconds{{}, {5, 0}};
    scriptsMustEnd = 0;
    setitimer(ITIMER_VIRTUAL, &someSeconds, nullptr);
}

bool attempt(const std::string& statements)
{
    const bool isDone = execute(statements);
    if (tellsSteps)
        std::cerr << statements << (isDone ? "" : ": " + lastErrorText()) << std::endl;
    pump();
    return isDone;
}

std::string inOneLine(std::string script)
{
    std::ranges::replace(script, '\n', ';');
    return script;
}

void attemptAll(const std::string& statements) { attempt("sysSuspend = false;" + inOneLine(statements)); }

void checkBook()
{
    std::string problems;
    if (const THREADREC* const thread = findThread(mainViewer().instance); thread && thread->book)
        (void)findProblems(thread->book->file, &problems);
    if (tellsSteps)
        std::cerr << problems;
}

void work(const char* change)
{
    constexpr int pagesAtMost = 3;
    attempt("send examinePage; send visitBook \"look\"");
    const int pages = std::min(std::atoi(evaluate("pageCount of this book").value_or("").c_str()), pagesAtMost);
    for (int page = pages; page > 0 && pages > 1; page--)
        if (attempt("go to page " + std::to_string(page)) && page > 1)
            attempt("send examinePage");
    // A book that insists on being saved rightly stays while it can't be.
    attempt(R"(sysOptimizedSave = true; saveOnClose of this book = "no")");
    change ? attemptAll(change) : useMouseAndKeys();
    checkBook();
    attemptAll(R"(name of this page = "saved"; save changes to this book; save as "compact.vlk", true)");
}

void goHome()
{
    const auto isOurs = [](const BookEntry* book) { return !book->file || book->path.ends_with("home.vlk"); };
    allowScriptsSomeTime();
    // A real book's own scripts may keep the user there, until he ends the reader.
    const std::string goHome = R"(sysSuspend = true; sysChangesDB = false; go to page 1 of book "home.vlk")";
    if (!attempt(goHome)) {
        const Replaced untold(environment.noScripts, true);
        attempt(goHome);
    }
    // One that never came to show stays open for as long as it has changes.
    STATUS ignored;
    CdbClearBookRefs(&ignored, [](const char*, SaveKind, const char*) { return 0; });
    if (std::ranges::all_of(loadedBooks(), isOurs))
        return;
    std::cerr << "a damaged book can't be left: " << lastErrorText() << std::endl;
    std::abort();
}

int testBook(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    fs::remove(folder / "damaged.vlk");
    std::ofstream(folder / "damaged.vlk").write(reinterpret_cast<const char*>(data), std::streamsize(size - 1));
    fs::copy_file(folder / "empty.vlk", folder / "other.vlk", fs::copy_options::overwrite_existing);
    const clock_t start = std::clock();
    allowScriptsSomeTime();
    if (attempt(R"(go to page 1 of book "damaged.vlk")"))
        work(changes[data[size - 1] % std::size(changes)]);
    goHome();
    // Huge pages and fonts are no fault, but their offspring would take all the time: these aren't kept.
    return std::clock() - start > CLOCKS_PER_SEC / 4 ? -1 : 0;
}

// For each class of the book on show, a handler that reads the properties which it has.
void learnClasses(std::map<std::string, std::string>& handlerOfClass)
{
    run(R"(system met; met = null; send visitPage "meet"; send visitBook "meet"; push this page onto met;
           push this background onto met; sysSuspend = true)");
    for (int place = std::stoi(*evaluate("itemCount(met())")); place > 0; place--) {
        const std::string object = " of item " + std::to_string(place) + " of met()";
        const std::string objectClass = *evaluate("object" + object);
        std::string& handler = handlerOfClass[objectClass];
        if (!handler.empty())
            continue;
        handler = "to handle lookAt" + objectClass + " o";
        for (const pcode::PropertyRow& row : pcode::propertyRows)
            if (const std::string property = row.name.data();
                row.access != pcode::Access::None && evaluate(property + object))
                handler += "; get " + property + " of o";
        handler += "; end;";
    }
}

void setHomeScript(const std::string& script)
{
    run("script of book \"home.vlk\" = " + literalOf({inOneLine(script)}) + "; save changes to book \"home.vlk\"");
}

// Leaves the seeds in a folder of that name, each with each change.
void prepare()
{
    folder = fs::path(std::getenv("VELLUMIA_HOME")) / "books";
    fs::create_directories(folder / "seeds");
    SetCurrentDirectory("C:" + folder.string());
    run(R"(size of this book = 2100,1500; m = menuBar of mainWindow; menuBar of mainWindow = null; remove resource m;
           saveOnClose of this book = "no"; save as "empty.vlk", true; save as "home.vlk", true;
           save changes to this book; go to book "home.vlk"; sysBooks = "home.vlk")");
    setHomeScript(handlers
                  + std::string("to handle meet o; system met; push o onto met; end;"
                                "to get met; system met; return met; end"));
    std::map<std::string, std::string> handlerOfClass;
    makeSeeds(folder, [&](const std::string& name) {
        learnClasses(handlerOfClass);
        for (size_t change = 0; change < std::size(changes); change++) {
            const fs::path seed = folder / "seeds" / (name + std::to_string(change));
            fs::copy_file(folder / name, seed);
            std::ofstream(seed, std::ios::app) << char(change);
        }
    });
    goHome();
    std::string script = handlers;
    for (const auto& [objectClass, handler] : handlerOfClass)
        script += handler;
    setHomeScript(script);
    // Their errors are ignored, which must not hide a mistake of ours.
    for (const char* const change : std::span(changes).subspan(1))
        run("if false;" + inOneLine(change) + "; end");
}

void standInForUser()
{
    TestAnswer([](const TestQuestion& question) {
        if (tellsSteps)
            std::cerr << "  box: " << question.text << std::endl;
        // An input is never a mistake of ours.
        if (question.text.find("fatal error") != std::string::npos
            || question.text.find("internal error") != std::string::npos)
            std::abort();
        return (question.flags & 0xF) == MB_RETRYCANCEL ? IDCANCEL : question.usual;
    });
    TestClock(0);
    TestWhenIdle([] {
        if (const HWND dialog = GetActiveWindow(); dialog != mainFrame())
            PostMessage(dialog, WM_COMMAND, IDCANCEL, 0);
        PostMessage(mainFrame(), WM_NULL, 0, 0);
        isIdle = true;
    });
    environment.breakByte = &scriptsMustEnd;
    std::signal(SIGVTALRM, [](int) { scriptsMustEnd = 1; });
}

}

// Two libraries hold a copy of the part that finds books inside programs.
extern "C" const char* __asan_default_options()
{
    return "detect_odr_violation=0:detect_leaks=0:malloc_context_size=2:quarantine_size_mb=32";
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t, unsigned seed)
{
    constexpr unsigned oneIn = 8;
    if (size < 2)
        return size;
    damageBook({data, size - 1}, seed);
    if (seed % oneIn == 0)
        data[size - 1] = uint8_t(seed / oneIn % std::size(changes));
    return size;
}

int main(int argc, char** argv)
{
    // The reader will work in a folder of its own. The bookkeeping that is switched off would take longer than it does.
    std::vector<std::string> words = {argv[0],           "-artifact_prefix=" + fs::current_path().string() + '/',
                                      "-entropic=0",     "-use_counters=0",
                                      "-detect_leaks=0", "-print_funcs=0",
                                      "-timeout=30"};
    for (const char* const word : std::span(argv + 1, argv + argc)) {
        words.push_back(*word == '-' ? word : fs::absolute(word).string());
    }
    const auto fuzz = [&] {
        standInForUser();
        prepare();
        tellsSteps = std::ranges::any_of(words.begin() + 1, words.end(),
                                         [](const std::string& word) { return fs::is_regular_file(word); });
        if (!tellsSteps)
            words.push_back(folder / "seeds");
        std::vector<char*> arguments;
        for (std::string& word : words)
            arguments.push_back(word.data());
        argc = int(arguments.size());
        argv = arguments.data();
        LLVMFuzzerRunDriver(&argc, &argv, testBook);
    };
    return runInNewBook(argv, fuzz) ? EXIT_SUCCESS : EXIT_FAILURE;
}
