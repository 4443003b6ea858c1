// What the scripts of an author do: statements with something else in their gaps each time. Many are refused, which is
// no fault. Whether undo, redo and saving keep what they should is looked up in all that scripts can read of a page.

#include "tests/monkey/monkey.h"

#include "base/store/files.h"
#include "common/guards.h"
#include "platform/text.h"
#include "runtime/shared/viewer.h"

#include <fstream>
#include <sstream>

using namespace runtime;

namespace monkey {
namespace {

// {1-9} is a number, {a|b} one of the words, and {object}, {page}, {point}, {text} and {viewer} are what they say.
constexpr const char* statements[] = {
    // Objects.
    "draw {button|field|comboBox|rectangle|ellipse|line|roundedRectangle|arc|pie|stage|recordField|curve|angledLine} "
    "from {point} to {point}",
    "draw {irregularPolygon|polygon} from {point} to {point} to {point}",
    "clear {object}",
    "bounds of {object} = {point},{point}",
    "position of {object} = {point}",
    "size of {object} = {0-6000},{0-4000}",
    "move {object} by {0-2000},{0-2000}",
    "step n from 1 to 30; position of {object} = n * 200, n * 100; end",
    "layer of {object} = {1-20}",
    "visible of {object} = {true|false}",
    "rgbFill of {object} = {0-255},{0-255},{0-255}",
    "{transparent|drawDirect|useWindowsColors|enabled|checked|invert|highlight} of {object} = {true|false}",
    "{activated|editable|verticalText|drawTextDirect} of {object} = {true|false}",
    "lineStyle of {object} = {0-8}",
    "pattern of {object} = {1-128}",
    "vertices of {object} = {point},{point},{point}",
    "caption of {object} = {text}",
    "name of {object} = \"n{1-9}\"",
    "mine{1-9} of {object} = {text}",
    "borderStyle of {object} = \"{none|raised|inset|rounded|scrolling|checkBox3D|pushButton|label|shadowed}\"",
    "defaultAllowDrag of {object} = true; defaultAllowDrop of {object} = true",
    "select {object}; extend select {object}",
    "send {selectAll|group|ungroup|cut|copy|paste|paste|duplicate|clear|undo|undo|redo}",
    "send {bringToFront|sendToBack|bringCloser|sendFarther|flipHorizontal|flipVertical|rotateLeft|rotateRight}",
    "get timerStart(\"move {object} by 100, 50\", {50-5000}, 0, null)",

    // Texts.
    "text of {object} = {text}",
    "put {text} after text of {object}",
    "word {1-4} of text of {object} = {text}",
    "clear textline {1-3} of text of {object}",
    "richText of {object} = richText of {object}",
    "fieldType of {object} = \"{wordWrap|noWrap|singleLineWrap|singleSelect|multiSelect}\"",
    "textAlignment of {object} = \"{left|center|right|justify}\"",
    "tabSpacing of {object} = {1-3000}; indents of {object} = {0-700},{0-700},{0-700}",
    "fontSize of {object} = {4-80}",
    "fontStyle of word {1-5} of text of {object} = \"{bold|italic|underline|regular|superscript}\"",
    "fontSize of char {1-5} of text of {object} = {6-40}",
    "scroll of {object} = {0-20}",
    "selectedTextlines of {object} = \"{1-4},{1-6}\"",
    "dropDownItems of {object} = {text}; selectedItem of {object} = {0-5}",
    "select word {1-4} of text of {object}; send {bold|createHotword|removeHotword|cut|paste}",
    "focus = {object}",
    "focus = null",
    "search for \"{a|the|1|o}\"",
    "hotwordStyle of this book = \"{frame|color|underline|none}\"; sysHotwordsShown = {true|false}",

    // Pages.
    "go to {page}",
    "go to {page}",
    "go to {page}",
    "transition \"{wipe left|dissolve|zoom|push left|iris} fast\" to {page}",
    "send {newPage|newBackground|background|foreground|foreground|foreground|back}",
    "send clear this page",
    "pageNumber of this page = {1-5}",
    "skipNavigation of this page = {true|false}",
    "size of this background = {500-15000},{500-10000}",
    "rgbFill of this background = {0-255},{0-255},200",
    "storeImage of this page = {true|false}; storeImage of this background = {true|false}",
    "store pageImage; store backgroundImage",
    "sort pages 1 to 4 by text (name of this page)",
    "sysLockScreen = true; go to {page}; bounds of {object} = {point},{point}; sysLockScreen = false",

    // Viewers.
    "new viewer; name of it = \"v{1-3}\"; defaultPage of it = {page}; defaultType of it = \"{popup|child}\"",
    "show {viewer} as notActive",
    "show {viewer}",
    "{hide|close|clear} {viewer}",
    "in {viewer}; {go to {page}|select all; send cut|send paste|send undo|magnify 2|clear {object}}; end",
    "in {viewer}; draw {button|field|ellipse} from {point} to {point}; end",
    "in {viewer}; go to page 1 of book \"D:\\s{1-3}.vlk\"; end",
    "tile of {viewer} = \"{top|left|bottom|right|none}\"",
    "parentWindow of {viewer} = {mainWindow|viewer \"v1\"}",
    "state of {viewer} = \"{normal|minimized|maximized}\"",
    "borderStyle of {viewer} = \"{none|shadowed|thickFrame|thinFrame|dialogFrame}\"",
    "captionBar of {viewer} = \"{none|normal|thin}\"",
    "size of {viewer} = {20-700},{20-600}; position of {viewer} = {0-700},{0-600}",
    "{alwaysOnTop|autoSize|centerClient} of {viewer} = {true|false}",
    "lockScreen of {viewer} = true; move {object} by 300,300; lockScreen of {viewer} = false",
    "imageBuffers of mainWindow = {0-2}; imageBuffers of {viewer} = {0-2}",
    "pageScroll of {mainWindow|{viewer}} = {point}",
    "focusWindow = {viewer}",
    "magnify {1|1|2|4}",

    // Books and paper.
    "save changes to this book",
    "save as \"D:\\s{1-3}.vlk\", true",
    "go to page 1 of book \"D:\\{s1|s2|s3|sample}.vlk\"",
    "import pages 1 to 2 of book \"D:\\s{1-3}.vlk\"",
    "{export|import} \"D:\\out.txt\" as delimited using \",\"",
    "printerStyle = {pages|columns|groups}; printerArrangement = 2,2; start spooler; print {1-3}; end",
    "mmStop all; mmClose all",
    "restore system",
};

// Expressions of the script language, not bare texts: a literal brings its own quotes, and others
// are worked out when the statement runs.
constexpr const char* texts[] = {
    "null", "\"\"", "\"x\"", "\"a,b,c\"", "12.5", "CRLF", "\"Hello world\" & CRLF & \"two\"", "script of this book",
};

// filled, oneOf and wordFor call one another, because a gap may be filled with a form that has
// gaps again.
std::string filled(const std::string& form);

// Chosen by its number among the objects that are there at the time of planning. By the time the
// statement runs it may be another object or none, and then the statement is refused. An owner
// without objects, or one that can't be asked, gives the page itself.
std::string anObject()
{
    const std::string owner = oneIn(4) ? "this background" : "this page";
    const int count = std::atoi(evaluate("itemCount(objects of " + owner + ")").value_or("0").c_str());
    return count ? Format("(item %d of objects of %s)", between(1, count), owner) : "this page";
}

std::string wordFor(const std::string& gap)
{
    // The second number may follow a minus sign of the first: -40000-40000 is read as -40000, the
    // dash, and 40000. A word such as page gives no number and goes on below.
    int least = 0, most = 0;
    if (std::sscanf(gap.c_str(), "%d-%d", &least, &most) == 2)
        return std::to_string(between(least, most));
    if (gap == "object")
        return anObject();
    if (gap == "text")
        return anyOf(texts);
    // These answers are forms themselves: page may become "page {1-12}" and then "page 7". One
    // point in twenty may lie far outside the page. What is neither object, text, page nor point
    // counts as a viewer.
    return filled(gap == "page" ? "{next page|previous page|first page|last page|this page|page {1-12}|page {1-3}}"
                      : gap == "point" ? (oneIn(20) ? "{-40000-40000},{-40000-40000}" : "{0-12000},{0-8500}")
                                       : "viewer \"v{1-3}\"");
}

// One of the parts between bars. Those in gaps of their own don't count.
std::string oneOf(const std::string& gap)
{
    // Begins with one empty part, so that back() has something to add to. "mainWindow|{viewer}"
    // gives the parts mainWindow and {viewer}; the bars of an inner gap stay in their part, as
    // depth is above 0 there.
    std::vector<std::string> parts{""};
    int depth = 0;
    for (const char c : gap) {
        depth += c == '{' ? 1 : c == '}' ? -1 : 0;
        if (c == '|' && depth == 0)
            parts.emplace_back();
        else
            parts.back() += c;
    }
    // A gap without bars is a range or a name. A word that stands twice, such as undo in
    // "undo|undo|redo", counts twice in the choice.
    return parts.size() > 1 ? filled(anyOf(parts)) : wordFor(gap);
}

// Copies the form and replaces its outermost gaps; the inner ones are left to oneOf. Braces have
// to come in pairs, since the search for the closing one ends nowhere else.
std::string filled(const std::string& form)
{
    std::string text;
    for (size_t at = 0; at < form.size(); at++) {
        if (form[at] != '{') {
            text += form[at];
            continue;
        }
        // In "a{b|{c}}d" begin is 2 and the search ends at 7, the brace that brings depth back to
        // 0. The gap is then "b|{c}", and the outer loop goes on behind the brace.
        const size_t begin = ++at;
        for (int depth = 1; (depth += form[at] == '{' ? 1 : form[at] == '}' ? -1 : 0) > 0;)
            at++;
        text += oneOf(form.substr(begin, at - begin));
    }
    return text;
}

// What can't be read becomes "?", which equals itself in a comparison and counts as 0 where a
// number is wanted.
std::string valueOf(const std::string& expression) { return evaluate(expression).value_or("?"); }

// Where a line of rich text ends says nothing, and depends on the names of books in it.
std::string inOneLine(std::string richText)
{
    std::erase_if(richText, [](char c) { return c == '\r' || c == '\n'; });
    return richText;
}

// kind has to be in lower case, as contentsOf hands it over. Kinds without a line of their own are
// compared by the common properties alone.
std::string contentsOfObject(const std::string& object, const std::string& kind)
{
    // Joins the properties into one expression with slashes between them, so that an object costs
    // few evaluations. If the expression fails, the whole line reads "?".
    const auto all = [&](std::initializer_list<const char*> properties) {
        std::string expression = "object of " + object;
        for (const char* property : properties)
            expression += Format(" & \"/\" & %s of %s", property, object);
        return valueOf(expression) + '\n';
    };
    return all({"idNumber", "name", "layer", "bounds", "visible", "userProperties", "drawDirect", "rgbFill"})
        + (kind == "field"             ? inOneLine(all({"richText", "fieldType", "textAlignment", "activated"}))
               : kind == "button"      ? all({"caption", "checked", "borderStyle", "enabled"})
               : kind == "combobox"    ? all({"text", "dropDownItems"})
               : kind == "recordfield" ? all({"fieldType", "textAlignment"})
                                       : "");
}

// What scripts can read of a page, its background, or a group.
std::string contentsOf(const std::string& owner, const std::string& page)
{
    // One line or more for each object, in the order in which the owner lists them, so that a
    // change of layers shows too.
    std::string contents;
    std::istringstream objects(valueOf("objects of " + owner));
    for (std::string object; std::getline(objects, object, ',');) {
        const std::string kind = AsciiLower(valueOf("object of " + object));
        contents += contentsOfObject(object, kind);
        // The text of a record field belongs to the page and not to the background it lies on.
        // That is why the page is handed down, also through groups.
        if (kind == "recordfield")
            contents += valueOf(Format("text of recordField id (idNumber of %s) of %s", object, page)) + '\n';
        // The list names a group as one object, so its members are read by calling this again with
        // the group as owner.
        if (kind == "group")
            contents += contentsOf(object, page);
    }
    return contents;
}

std::string contentsOfPage(const std::string& page)
{
    // The background counts too, because commands may change its objects as well as those of the
    // page.
    std::string contents = contentsOf(page, page) + contentsOf("parent of " + page, page);
    // Pictures in texts name their book.
    for (size_t at = 0; (at = contents.find("\\resbookname", at)) != contents.npos;)
        contents.erase(at, contents.find("\\resmagic", at) - at);
    return contents;
}

// The texts are too long for a message, so they go to files in the home folder, where they can be
// laid side by side.
[[noreturn]] void failBetween(const std::string& before, const std::string& after, const std::string& reason)
{
    std::ofstream(inHome("before.txt")) << before;
    std::ofstream(inHome("after.txt")) << after;
    fail(reason + ": see before.txt and after.txt");
}

// Nothing comes of it when the command has left nothing to undo.
void tryUndo(const std::string& command)
{
    // The page is kept by its number, so that the later looks read the same one. A command that
    // fails or leads to another page is not judged.
    const std::string page = "page " + valueOf("pageNumber of this page"), before = contentsOfPage(page);
    if (!execute(command) || page != "page " + valueOf("pageNumber of this page"))
        return;
    const std::string after = contentsOfPage(page);
    // An undo would now reach back to some earlier command, whose result isn't known here.
    if (after == before)
        return;
    // With A before and B after the command, undo should give A and redo B again. The third value
    // is what the page shows if the step does nothing.
    for (const auto& [way, wanted, otherwise] : {std::tuple{"undo", before, after}, {"redo", after, before}}) {
        execute(std::string("send ") + way);
        const std::string now = contentsOfPage(page);
        // Doing nothing is allowed, something in between is not: after an undo, A and B pass, and
        // any other contents fail.
        if (now != wanted && now != otherwise)
            failBetween(wanted, now, std::string(way) + " of " + command + " gives something else");
        // If undo did nothing, there is nothing to redo, and the command isn't counted as undone.
        if (now != wanted)
            return;
    }
    noteMet("undone", command);
}

void compareWithSaved()
{
    // A new one each time: the last one is still open.
    static int copies = 0;
    const std::string file = valueOf("name of this book"), copy = Format("D:\\copy%d.vlk", ++copies);
    // Lifts the limit that changeDisk may have set, since the book and its copy need room.
    TestFullDisk(-1);
    // A book without a file on drive D can't be compared. The saving has to come before the
    // copying, or the copy would lack the latest changes.
    if (!file.starts_with("D:\\") || !execute("save changes to this book")
        || valueOf(Format("copyFile(\"%s\", \"%s\")", file, copy)) != "1")
        return;
    // Else it would be opened anew for each thing that is read of it.
    const Reference opened(ask(CdbCreateBookRef, mainViewer().instance, copy.c_str()).valueOr(noValue));
    CdbLockVALUE(*opened, 1);
    // Made after opened and therefore run before it lets go, so the lock is taken off while the
    // reference still holds.
    const AtExit unlock([&] { CdbLockVALUE(*opened, 0); });
    const int pages = std::atoi(valueOf("pageCount of this book").c_str());
    // Twelve pages at most, so that a book that has grown long doesn't hold up the sitting.
    for (int n = 1; n <= std::min(pages, 12); n++) {
        const std::string here = contentsOfPage(Format("page %d of this book", n));
        std::string saved = contentsOfPage(Format("page %d of book \"%s\"", n, copy));
        // Values read from the copy may name its file. They get the name of the original, or the
        // pages would differ by that alone.
        for (size_t at = 0; (at = saved.find(copy, at)) != saved.npos;)
            saved.replace(at, copy.size(), file);
        if (saved != here)
            failBetween(here, saved, Format("page %d is another in the saved book", n));
    }
    noteMet("comparisons", file);
}

std::string runStatement()
{
    // Filled now and not when it runs, so that the text returned is exactly the statement carried
    // out.
    const std::string statement = filled(anyOf(statements));
    thenDo([=] {
        // Asked again here, because a step planned earlier may have opened a dialog or a menu. A
        // refused statement is just counted under its error.
        if (isAtRest() && !execute("sysSuspend = true; " + statement))
            noteMet("refusals", lastErrorText());
    });
    return "run " + statement;
}

std::string undoCommand()
{
    // Objects that are selected leave nothing of earlier commands to undo.
    const std::string selection = filled(oneIn(3) ? "select {object}; select word {1-3} of text of {object}"
                                                  : "select {object}; extend select {object}");
    // Drawn once, as the same command is carried out, told in the plan and named when undo fails.
    const std::string command =
        filled("send {cut|clear|duplicate|paste|group|ungroup|bringToFront|sendToBack|bringCloser|"
               "sendFarther|flipHorizontal|flipVertical|rotateLeft|rotateRight|alignLeft|alignTop|"
               "transparent|drawDirect|bold|createHotword|removeHotword}");
    thenDo([=] {
        // If nothing could be selected, the command would work on whatever was selected before, so
        // it is left out.
        if (isAtRest() && execute(selection))
            tryUndo(command);
    });
    return Format("%s; %s, undo and redo it", selection, command);
}

std::string compareBook()
{
    thenDo([] {
        // Other steps may come between the plan and this moment, and a book is compared only at
        // rest.
        if (isAtRest())
            compareWithSaved();
    });
    return "compare the book with its file";
}

std::string changeDisk()
{
    // -1, which compareWithSaved uses too, stands twice among the six, so that the disk isn't
    // short of room for the whole sitting.
    const int room = anyOf(std::array{-1, -1, 100, 5000, 60000, 200000});
    thenDo([=] { TestFullDisk(room); });
    return Format("leave room for %d bytes", room);
}

}

std::string planAuthoring()
{
    // The chances follow one another: of 600 plans about 6 change the disk, 6 compare the book, 98
    // try an undo and 490 run a statement.
    return oneIn(100) ? changeDisk() : oneIn(100) ? compareBook() : oneIn(6) ? undoCommand() : runStatement();
}

}
