// Whatever a script hands to a property, a function or a statement, the reader answers or raises an error that says
// what is wrong. It never blames itself, and the sanitizers find nothing.

#include "tests/sweeps/sweep.h"

#include "base/value/errors.h"
#include "pcode/routines.h"
#include "runtime/shared/environment.h"

#include <map>

using namespace runtime;

namespace sweeps {
namespace {

// Variables, or the compiler would refuse most of them.
const std::string declared = "system vEmpty, vText, vHuge, vNegative, vList, vGone;";
// These are names, spliced into scripts as text, so whatever uses them must put the declaration in
// front. begin() gives a value to five of them; vEmpty is declared and then left alone.
// withVariables() relies on the first entry.
const std::string badValues[] = {"vEmpty", "vText", "vHuge", "vNegative", "vList", "vGone"};

// Sets the stage for attempt(): a book, the page on which field "o" lives, and the values of the
// bad variables. It runs once at the start of a sweep and again whenever an attempt has lost the
// field, so it must not depend on what is open or set at that moment.
void begin()
{
    // A new copy of the first book, so that whatever earlier attempts deleted, renamed or moved is
    // back before the page "field" is looked for.
    openFreshBook();
    // vHuge is above 2147483647, the largest signed 32-bit number, yet still fits 32 bits without
    // a sign. vList starts from null, so a second begin() doesn't lengthen the list; it then gets
    // a number, a text and a page. vGone takes the reference to the new ellipse before the ellipse
    // is deleted, and so refers to an object that no longer exists.
    run(declared
        + "vText = \"some text\"; vHuge = 4000000000; vNegative = -1; vList = null; push 1 onto vList;"
          "push \"two\" onto vList; push this page onto vList; go to page \"field\";"
          "draw ellipse from 0,0 to 90,90; vGone = selection; get deleteObject(vGone)");
}

// Runs one statement that may succeed or fail. Success is accepted without a look at the result; a
// failure must have a reason that the script or the user was told. That is why it calls execute()
// and not run(), which would report each refused value as a fault.
void attempt(const std::string& statement)
{
    // Cleared first, so that a number that an earlier attempt left there doesn't carry over into
    // this one.
    environment.sysErrorNumber = 0;
    // The count only grows, so a difference afterwards means that this statement showed a box.
    const int boxesBefore = boxesShown();
    if (execute(declared + statement))
        return;
    // A failure without an error number is accepted if a box came up: with 4 boxes before and 5
    // after it passes, with 4 and 4 it is reported. The internal error is reported even when there
    // was a box. After a compile error the same statement is compiled once more behind "if false",
    // where its bad value is never used at run time; if that fails too, the form itself is wrong
    // and run() reports it.
    if ((lastError() == 0 && boxesShown() == boxesBefore) || lastError() == int(ScriptError::Internal))
        fail(statement + ": " + lastErrorText());
    else if (lastError() == int(ScriptError::CompileFailed))  // may be said of an argument, but not of the statement
        run(declared + "if false;" + statement + "; end");
}

// What stands in braces is a good argument, which the bad ones replace in turn.
void attemptEachPlace(const std::string& form)
{
    // Strips the braces that are left, so that the other places keep their good arguments. For
    // "get {1} + {1}" and the first place, the text put together is "get vEmpty} + {1}", which
    // becomes "get vEmpty + 1".
    const auto withoutBraces = [](std::string text) {
        std::erase_if(text, [](char c) { return c == '{' || c == '}'; });
        return text;
    };
    // One attempt for each pair of a place and a bad value: "beep {1}" makes 6, "get {1} div {1}"
    // makes 12. Braces must come in pairs and must not be nested, since the next closing brace is
    // taken as the end of the place. A form without braces makes no attempt at all.
    for (size_t at = form.find('{'); at != form.npos; at = form.find('{', at + 1))
        for (const std::string& bad : badValues)
            attempt(withoutBraces(form.substr(0, at) + bad + form.substr(form.find('}', at))));
    // An attempt may have deleted or renamed the field or gone to another page, and later forms
    // would then fail for want of a good argument. An evaluation that raises an error gives no
    // value, which also differs from "true" and so starts afresh.
    if (evaluate("isObject(field \"o\")") != "true")
        begin();
}

// Gives script source, not a value: texts therefore carry their own quotes, while references such
// as this page stand bare. The answers that name field "o" count on the page that begin() has
// opened.
std::string goodArgument(int type)
{
    using namespace pcode::type;
    // Built at the first call and kept, as functionCalls() asks for each argument of each routine.
    static const std::map<int, std::string> ofType = {
        {Bool, "true"},
        {String, "\"a\""},
        {Point, "\"90,90\""},
        {Stack, "\"90,90\""},
        {Book, "this book"},
        {Page, "this page"},
        {Layer, "this page"},
        {BookOrPage, "this page"},
        {Window, "this window"},
        {PropObject, "field \"o\""},
        {Graphic, "field \"o\""},
        {PageOrGraphic, "field \"o\""},
        {ResourceRef, "bitmap \"o\""},
        {ValueType, "\"int\""},
        {Pointer, "\"0,0\""},
        {Color, "\"0,0,0\""},
    };
    // The sign of a type plays no part here: a type and its negative get the same argument.
    const auto found = ofType.find(std::abs(type));
    // Types without an entry get a 1. A new type that doesn't take a number needs an entry above,
    // or its routines are tried with a poor argument in the places that should be good.
    return found == ofType.end() ? "1" : found->second;
}

// Builds the forms from the table of routines, so a routine added there is tried without a change
// here. A routine with two arguments of types that have no entry in goodArgument() becomes "get
// name({1}, {1})"; one without arguments becomes "get name()", which has no place for a bad value.
std::vector<std::string> functionCalls()
{
    std::vector<std::string> forms;
    for (const pcode::Cfun& row : pcode::routines) {
        // A script can't call the others by name. They have to be reached through the statements
        // listed below.
        if (!(row.flags & pcode::CFUN_BY_NAME))
            continue;
        std::string arguments;
        // It takes as many as there are.
        const unsigned count = row.is(pcode::Routine::ExpandString) ? 3 : row.getArgCount();
        // The first argument opens with a brace alone and later ones with a comma before it, so
        // the separator stays outside the braces and survives when a place is replaced.
        for (unsigned n = 0; n < count; n++)
            arguments += (n ? ", {" : "{") + goodArgument(row.getArgType(n)) + '}';
        // A call alone is an expression; "get" makes it a statement that execute() can run.
        forms.push_back(std::string("get ") + row.name + '(' + arguments + ')');
    }
    return forms;
}

// With a bad value in every place at once.
std::string withVariables(std::string form)
{
    // Replaces from the opening brace through the closing one: in "beep {1}" they are at 5 and 7,
    // so 3 characters give way to vEmpty. The search starts again from the front each time and
    // ends because the inserted name has no brace.
    for (size_t at; (at = form.find('{')) != form.npos;)
        form.replace(at, form.find('}', at) + 1 - at, badValues[0]);
    // The declaration goes in front so that the names are system variables in this script too.
    return declared + form;
}

// clang-format off
const char* const statements[] = {
    R"(activate {viewer "o"})", R"(open {viewer "o"})", R"(close {viewer "o"})", R"(align {"left"})", "beep {1}",
    "pause {1}", "pause {1} ticks", "seed {1}", R"(run {"a"})", R"(execute {"a"})", R"(go to {page 1})",
    R"(remove script of {field "o"})", R"(edit script of {field "o"})", R"(installFontResource {bitmap "o"})",
    R"(drag {field "o"} within {"0,0,9,9"})", R"(importGraphic {"a"})",
    R"(add extension {"a"} to {this book})", R"(remove extension {"a"} from {this book})", R"(add sysBook {"a"})",
    R"(remove sysBook {"a"})", R"(unlinkDLL {"a"})", R"(unlinkDLL function {"a"} from {"b"})",
    R"(linkDLL {"a"}; INT f(); end)",
    "translateWindowMessage for {1}; on {1} send a to {this page}; end", "untranslateWindowMessage {1} for {1}",
    "untranslateAllWindowMessages for {1}",
    R"(closeRemote application {"a"} topic {"b"})", R"(keepRemote application {"a"} topic {"b"})",
    R"(executeRemote {"a"} application {"b"} topic {"c"})", R"(getRemote {"a"} application {"b"} topic {"c"})",
    R"(setRemote {"a"} to {"b"} application {"c"} topic {"d"})", R"(respondRemote {"a"})",
    R"(add menu {"a"} alias {"b"} in menu {"File"} position {1} with helpText {"c"})",
    R"(add menuItem {"a"} alias {"b"} to menu {"File"} position {1} with helpText {"c"})",
    R"(enable menuItem {"Open"} in menu {"File"})", R"(disable menuItem {"Open"} in menu {"File"})",
    R"(check menuItem {"Open"} in menu {"File"})", R"(uncheck menuItem {"Open"} in menu {"File"})",
    R"(remove menuItem {"a"} in menu {"File"})", R"(remove separator {1} in menu {"File"})", R"(remove menu {"a"} in menu {"File"})",
    R"(enable menu {"a"} in menu {"File"})", R"(disable menu {"a"} in menu {"File"})",
    R"(ask {"a"} with {"b"})", R"(ask password {"a"})", R"(request {"a"} with {"b"} or {"c"} or {"d"})",
    "get {1} + {1} - {1} * {1} / {1}", "get {1} div {1}", "get {1} mod {1}", "get {1} ^ {1}", "get {1} bitAnd {1}",
    "get {1} bitShiftLeft {1}", "get {1} bitShiftRight {1}", "get not {true}", "get {1} & {1} && {1}",
    "get {1} < {1}", "get {1} < {1} as text", "get {1} < {1} as date", "get {1} = {1} as name", "get {1} is in {1}",
    "get argument {1}", "v = {1}; increment v by {1}", "step i from {1} to {0} by {1}; break step; end",
    "push {1} onto v", "v = {1}; pop v", "push {this page}",
    R"(v = {1}; format number v as {"0"} from {"0"})", R"(v = {1}; format date v as {"d"} from {"d"})",
    R"(v = {1}; format time v as {"h"} from {"h"})",
    R"(local a[2]; a[{1}] = {1}; get a[{1}])", R"(local a[]; fill a with {"1,2"} in [item] order)",
    R"(get words {1} to {2} of {"a b"})", R"(v = {"a,b"}; put {1} into item {1} of v)", R"(v = {"a b"}; clear word {1} of v)",
    R"(put {"a"} into word {1} of text of {field "o"})", R"(select word {1} of text of {field "o"})",
    R"(clear word {1} of text of {field "o"})", R"(insert graphic {bitmap "o"} after character {1} of text of {field "o"})",
    R"(get fontFace of word {1} of text of {field "o"})", R"(fontFace of word {1} of text of {field "o"} = {"Arial"})",
    R"(fontSize of word {1} of text of {field "o"} = {9})", R"(fontStyle of word {1} of text of {field "o"} = {"bold"})",
    R"(strokeColor of word {1} of text of {field "o"} = {"0,0,0"})",
    R"(get graphic of character {1} of text of {field "o"})",
    R"(graphic of character {1} of text of {field "o"} = {bitmap "o"})",
    R"(get mine of {field "o"})", R"(mine of {field "o"} = {1})", R"(mine({1}) of {field "o"} = {1})",
    R"(get page {1} of {this book})", R"(get page id {0} of {this book})", R"(get last page of {this book})",
    R"(get background {"a"} of {this book})", R"(get background id {0} of {this book})", R"(get book {"a"})",
    R"(get field {"o"} of {this page})", R"(get field id {0} of {this page})", R"(get viewer {"v"} of {this book})",
    R"(get bitmap {"o"} of {this book})", R"(get bitmap id {100} of {this book})", R"(get isObject(field {"o"} of {this page}))",
    R"(draw rectangle from {"0,0"} to {"90,90"})", "flip {1} pages", "fxDissolve to {page 1}", "fxWipe left to {page 1}",
    R"(fxZoom to {page 1} at {"9,9"})", R"(transition {"dissolve"} at {"9,9"} to {page 1})",
    R"(hide {field "o"})", R"(show {field "o"} at {"9,9"})", R"(show {viewer "o"} as notActive at {"9,9"})",
    R"(magnify {1} at {"9,9"})", R"(move {field "o"} by {"9,9"})", R"(move {field "o"} to {"9,9"})",
    R"(select {field "o"})", R"(extend select {field "o"})", R"(unselect {field "o"})",
    R"(select all from {"0,0"} to {"9,9"})", R"(get textFromPoint({"9,9"}) of {field "o"})",
    R"(export {"a"} as {"delimited"} using {","})", R"(import {"a"} as {"delimited"} using {","})", "import {this book}",
    "import pages {1} to ({1}) of {this book}", R"(import bitmap resource {"plain.bmp"} as {"a"})",
    R"(export resource {bitmap "o"} as {"a"})", R"(export graphic from {field "o"} to {"a"})",
    R"(replace resource {bitmap "o"} with resource {bitmap "o"})", R"(replace resource {bitmap "o"} with {"plain.bmp"})",
    R"(copy resource bitmap {"o"} to {this book})", R"(remove resource bitmap {"a"})", R"(edit resource bitmap {"a"})",
    R"(new clip from {"plain.bmp"})", "print {1} pages",
    R"(createFile {"a"})", R"(openFile {"a"})", R"(writeFile {"b"} to {"a"})", R"(readFile {"a"} to {"b"})",
    R"(readFile {"a"} for {1})", R"(seekFile {"a"} for {0} from {"beginning"})", R"(closeFile {"a"})",
    "save changes to {this book}", R"(sort pages {1} to {1} by number {1})", R"(search for {"a"})",
    R"(search in {field "o"} for {"a"})",
    R"(mmOpen {clip "o"} notify {this page})", R"(mmCue {clip "o"})", R"(mmSeek {clip "o"} to {0})",
    R"(mmStep {clip "o"} by {1})", R"(mmPlay {clip "o"} from {0} to {0} in {stage "o" of page "stage"})",
    R"(mmShow {clip "o"} in {stage "o" of page "stage"})", R"(mmHide {clip "o"})", R"(mmPause {clip "o"})",
    R"(mmStop {clip "o"})", R"(mmRewind {clip "o"})", R"(mmClose {clip "o"})",
    R"(send ({"bold"}) {1} to {this page} in {this window})", "in {this window}; end",
    R"(send clear {field "o"})", R"(send cut {field "o"})", R"(send copy {field "o"})", R"(send duplicate {field "o"})",
    R"(send pasteSpecial {"Text"})", R"(send ungroup {field "o"})", R"(send bringCloser {field "o"})",
    R"(send rotateLeft {field "o"})", R"(send character {field "o"})", R"(send keyDown {65}, {false}, {false})",
    R"(send addExtension {"a"})", R"(send removeSysBook {"a"})", R"(send fileDropped {"a"}, {"9,9"})",
    R"(send menuItemSelected {"a"}, {"b"})", R"(send oleRemoteSet {"a"}, {"b"})",
    R"(get menuState({"Open"} in menu {"File"}, {this window}))", R"(get menuEnabled({"File"}, {this window}))",
    R"(get menuItemChecked({"Open"} in menu {"File"}, {this window}))", R"(get menuPosition({"File"}, {this window}))",
    R"(get menuItemEnabled({"Open"} in menu {"File"}, {this window}))",
    R"(get menuItemPosition({"Open"} in menu {"File"}, {this window}))",
    R"(get setMenuName({"View"}, {"View"}, {this window}))", R"(get setMenuHelpText({"File"}, {"a"}, {this window}))",
    R"(get setMenuItemName({"Open"} in menu {"File"}, {"Open"}, {this window}))",
    R"(get setMenuItemHelpText({"Open"} in menu {"File"}, {"a"}, {this window}))",
    R"(get isExtensionAdded({"a"}, {this book}))", R"(get queryObject({"a"}, {this book}))",
    R"(get typeFromObjectName({"a"}, {this book}))", R"(get clsidFromObjectName({"a"}, {this book}))",
    R"(get extensionRefCount({"a"}, {this book}))", "get queryAddedExtension({this book})",
    "get queryAddedExtensionCLSID({this book})", R"(add extension {"a"})", R"(remove extension {"a"})",
    R"(get resourceCount({"bitmap"}, {this book}))", R"(get resourceList({"bitmap"}, {this book}))",
    R"(get chooseResource({"bitmap"}, {this book}))", R"(new {"viewer"})",
    R"(get chooseResourceEx({"bitmap"}, {this book}, {"bitmap"}, {1}, {1}))",
    R"(get chooseResourceEx({"bitmap"}, {this book}, {"bitmap"}, {1}, {1}, {1}, {1}))",
    R"(get getVlConfigVar({"a"}, {"b"}, {"c.ini"}, {"Local"}))", R"(get getConfigVar({"a"}, {"b"}, {"c.ini"}, {"Local"}))",
    R"(get setVlConfigVar({"a"}, {"b"}, {"c"}, {"d.ini"}, {"Local"}))",
    R"(get setConfigVar({"a"}, {"b"}, {"c"}, {"d.ini"}, {"Local"}))",
    R"(get isType({"date"}, {"1"}, {"d"}))", "get average({1}, {1}) & sum({1}, {1})", "get min({1}, {1}) & max({1}, {1})",
    "get {1} contains {1}", "get {1} is not in {1}", "get {1} = {1}", "get {1} <> {1}", "get {1} <= {1}",
    "get {1} = null", "get {1} <> null", "get {1} + 1 = {1} + 1", "get {1} + 1 <> {1} + 1",
    "get {1} = {1} as text", "get {1} <> {1} as text", "get {1} <= {1} as text",
    "get {1} = {1} as date", "get {1} <> {1} as date", "get {1} <= {1} as date",
    "get {1} <> {1} as name", "get {1} < {1} as name", "get {1} <= {1} as name",
    "get {1} bitOr {1}", "get {1} bitXor {1}", "get bitNot {1}", "v = {1}; increment v", "v = {1}; decrement v",
    "local long a, b; a = {1}; b = {1}; step i from a to b by b; break step; end",
    "local stack s; s = {1}; v = item {1} of s",
    "local int a[2]; a[{1}] = {1}; get a[{1}]", "local long a[2]; a[{1}] = {1}; get a[{1}]",
    "local real a[2]; a[{1}] = {1}; get a[{1}]", "local a[2]; fill a with {1}", "local a[]; a[1] = {1}; reset a; clear a",
    "local a[2]; local b[2]; a = b", "get dimensions({1})", "system g[]; g[{1}] = {1}",
    R"(get fontSize of word {1} of text of {field "o"})", R"(get fontStyle of word {1} of text of {field "o"})",
    R"(get strokeColor of word {1} of text of {field "o"})",
    "pause {0} seconds", "magnify {1}", R"(show {field "o"})", R"(clear field {"a"})", "put {1}",
    R"(search for {"a"} locateOnly)", "search again", "sort pages {1} to {1}",
    R"(save as {"a"}, {true})",
};
// clang-format on

}

// The braces are still in the forms. Who runs them must take the braces out or replace the places
// first, as outside.cpp does before it executes them.
std::vector<std::string> formsOfAllRoutines()
{
    std::vector<std::string> forms = functionCalls();
    forms.insert(forms.end(), std::begin(statements), std::end(statements));
    return forms;
}

// For each property the object is made bad first, then the value. What an attempt does to an
// object stays for the attempts after it, until attemptEachPlace() finds the field gone and opens
// a new book.
void giveBadValuesToProperties()
{
    begin();
    // A copy, because two expressions are added that are no objects of the book, and the list
    // behind the span is shared with the other sweeps.
    std::vector objects(objectOfEachClass().begin(), objectOfEachClass().end());
    objects.insert(objects.end(), {"this window", "statusBar"});
    for (const PropertyRow& property : objectProperties()) {
        const std::string named = ", \"" + property.word + '"';
        if (property.word == "graphic")  // of characters only
            continue;
        // Here the object itself is the bad value, so once for each property is enough, outside
        // the loop over the objects.
        attemptEachPlace("get " + property.word + " of {this page}");
        for (const std::string& object : objects) {
            // Tried before it is known whether the object has the property. One that lacks it must
            // refuse with a proper error.
            attempt("get getProperty(" + object + named + ')');
            // Asks whether there is an answer, not whether it is true: a property that is false
            // goes on to the attempts below.
            if (!evaluate(property.word + " of " + object))
                continue;
            // The function is given the property's name as a text, so it is also tried for
            // properties that may not be set, and has to refuse those with a reason. The statement
            // below is tried for settable ones alone.
            attemptEachPlace("get setProperty(" + object + named + ", {1})");
            if (property.isSettable)
                attemptEachPlace("set " + property.word + " of " + object + " to {1}");
        }
    }
    // These belong to no object, so the value is the one place that can be bad.
    for (const PropertyRow& property : systemProperties())
        if (property.isSettable)
            attemptEachPlace("set " + property.word + " to {1}");
}

// Covers the routines that are called by name, with one bad argument at a time among good ones.
// The statements have a sweep of their own.
void giveBadValuesToFunctions()
{
    begin();
    for (const std::string& form : functionCalls())
        // Not the clock of the machine that runs the tests.
        if (!form.starts_with("get SetSystemDate") && !form.starts_with("get SetSystemTime"))
            attemptEachPlace(form);
}

// Works in two steps: first it checks that the lists together reach the routines, then it tries
// the statements. The calls are needed for the first step but not tried again, as
// giveBadValuesToFunctions() does that.
void giveBadValuesToStatements()
{
    begin();
    std::vector<std::string> scripts;
    // The check gets whole scripts, with the declaration in front and vEmpty in each place.
    for (const std::string& form : functionCalls())
        scripts.push_back(withVariables(form));
    for (const char* const form : statements)
        scripts.push_back(withVariables(form));
    // Adding a routine that neither a call nor a statement reaches is meant to show up here; the
    // remedy is a new form in the list of statements.
    expectAllRoutinesReached(scripts);
    // Forms without braces, such as "search again", count for the check above but make no attempt
    // here.
    for (const char* const form : statements)
        attemptEachPlace(form);
}

}
