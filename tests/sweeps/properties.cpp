// What a script sets, it reads again: at once, and from the saved book. A class has a property when it can be read.

#include "tests/sweeps/sweep.h"

#include "generated/scripterror.h"
#include "pcode/types.h"
#include "platform/text.h"
#include "runtime/shared/reach.h"

#include <algorithm>
#include <map>

using namespace runtime;

namespace sweeps {
namespace {

namespace type = pcode::type;

// Expressions. The first that is new to an object and that it takes is the one that it must keep.
using Samples = std::vector<std::string>;

// Splits at spaces and puts each part in quotes, so "2 1" gives the two script texts "2" and "1".
// A sample that has a space in it, such as "Courier New", can't come from here and is written out
// as an expression instead.
Samples words(std::string_view all)
{
    Samples samples;
    // The last part has no space after it; the end is then the end of the text, and the loop
    // stops.
    for (size_t at = 0, end; at < all.size(); at = end + 1) {
        end = std::min(all.find(' ', at), all.size());
        samples.push_back('"' + std::string(all.substr(at, end - at)) + '"');
    }
    return samples;
}

// More than one sample is needed where an object may hold the first already: a property that is
// true skips "true" and gets "false". Later samples also serve objects that refuse the earlier
// ones.
const std::map<int, Samples> samplesOfType = {
    {type::Bool, words("true false")},
    {type::Int, words("2 1")},
    {type::PlusInt, words("2 1 3")},
    {type::Word, words("2 1 3")},
    {type::String, words("x")},
    {type::Point, words("1500,900")},
    {type::Rect, words("150,300,2100,1800")},
    {type::Color, words("120,50,100")},
    {type::RgbColor, words("10,20,30")},
    {type::BorderStyle, words("shadowed none thinFrame")},
    {type::FieldStyle, words("noWrap")},
    {type::LineStyle, words("dashed")},
    {type::Pattern, words("7")},
    {type::Spacing, words("1.5")},
    {type::TabType, words("decimal")},
    {type::Paragraph, words("right")},
    {type::HotwordStyle, words("frame none")},
    {type::ButtonGraphicLabelPosition, words("left")},
    {type::Tiling, words("left")},
    {type::Style, words("sysMenu,maxBox")},
    {type::State, words("maximized")},
    {type::Type, words("child popup")},
    {type::SaveOnClose, words("no")},
    {type::StageSizing, words("clipMedia")},
    {type::StageAnchor, words("bottomRight")},
    {type::CaptionBar, words("thin")},
    {type::BuildCacheFile, words("permanent never")},
    {type::CacheFileType, words("extended minimal")},
    {type::TileStyle, words("stretch")},
    {type::LineEndStyles, words("openHead,solidTail")},
    {type::LineEndSizes, words("3,2")},
    {type::MinimumOrMaximumSize, words("3000,2400")},
    {type::DefaultClientSize, words("3000,2400")},
    {type::DefaultPosition, words("3000,2400")},
    {type::Units, words("metric english")},
    {type::PrintStyle, words("groups")},
    {type::PrinterScaling, words("actual printer")},
    {type::Level, words("author")},
    {type::SysTool, words("select")},
};

// No text but a reference to the bitmap that addResources() has imported.
const Samples picture = {"bitmap \"o\""};

// These go before the samples of the type, for properties whose type says too little about what
// they take. The samples for vertices have 2, 3 and 4 points, as shapes differ in how many they
// accept. Many others are expressions that count on objects of the first book.
const std::map<std::string, Samples> samplesOfProperty = {
    {"fontFace", {"\"Courier New\""}},
    {"caretFontFace", {"\"Courier New\""}},
    {"fontSize", words("18")},
    {"caretFontSize", words("18")},
    {"fontStyle", words("bold,italic")},
    {"caretFontStyle", words("bold,italic")},
    {"indents", words("150,300,450")},
    {"tabSpacing", words("900")},
    {"selectedTextlines", words("2")},
    {"vertices", words("150,300,2100,1800 150,300,2100,1800,600,1500 150,300,2100,1800,600,1500,900,900")},
    {"customColors", {"\"120,50,100\" & CRLF & textlines 2 to 64 of customColors of this book"}},
    {"script", {"\"to handle a; end\""}},
    {"preEffect", words("dissolve")},
    {"postEffect", words("dissolve")},
    {"mmBeginPoint", words("200")},
    {"mmEndPoint", words("800")},
    {"mmTimeFormat", words("HMS")},
    {"mmSource", words("b.wav")},
    {"defaultPage", {"\"Page id 0\""}},
    {"currentPage", {"page id 0"}},
    {"selection", {"field \"o\" of page \"field\""}},
    {"focus", {"field \"o\" of page \"field\"", "null"}},
    {"icon", {"icon \"o\""}},
    {"palette", {"palette \"o\""}},
    {"sharedScript", {"sharedScript \"o\""}},
    {"menuBar", {"item 1 of resourceList(menuBar, this book)"}},
    {"normalGraphic", picture},
    {"invertGraphic", picture},
    {"disabledGraphic", picture},
    {"checkedGraphic", picture},
    {"dragImage", picture},
    {"noDropImage", picture},
    {"backdrop", picture},
    {"parentWindow", {"null"}},
    {"caretLocation", words("2,1")},
    {"PrinterFields", words("o")},
    {"PrinterFieldWidths", words("900,1500")},
    {"PrinterArrangement", words("2,2")},
    {"SysCursor", words("none")},
    {"SysHistory", {"page id 1"}},
    {"SysBooks", words("first.vlk")},
    {"StartupSysBooks", words("a.vlk,b.vlk")},
    {"SysFontStyle", words("bold,italic")},
    {"SysIndents", words("150,300,450")},
    {"SysLineSpacing", words("1.5")},
    {"SysIMeasure", words("0 1")},
    {"SysPasswords", {"\"x\" & CRLF"}},
};

// Where a value is not kept as it was given, and rightly so. Without a class: in all.
constexpr struct {
    // Both are lists separated by spaces. The class is the first word of the object's expression,
    // so the book is "this" here: the row for "bounds" with "this hotword" speaks of the book and
    // of hotwords.
    std::string_view properties, classes;
} exceptions[] = {
    // They follow from the rest of the object.
    {"textOverflow textUnderflow textRightOverflow textFragments imageInvalid", ""},
    {"bounds", "this hotword"},
    {"name", "this"},
    {"bounds size vertices borderStyle", "comboBox"},  // as high as its font, and of one look
    {"vertices", "arc pie"},                           // the ends of a part of an ellipse
    {"useWindowsColors readerVisible", "group"},       // go to the members
    {"richText", ""},                                  // is written anew
    {"mmBackgroundPalette", "bitmap"},
    {"enabled", "gauge"},
    {"selectedText", "viewer"},                                  // is not selected afterwards
    {"rulers tileOrder parentHandle parentHandle32", "viewer"},  // for authors, tiled viewers and foreign windows
};

// Of a text only while it is on show.
constexpr std::string_view ofShownText = "scroll selectedTextlines";

// Only "save as" writes these parts of a book's header.
constexpr std::string_view ofHeader = "buildCacheFile cacheFileType";

// Those of controls and of open clips, and those that the language knows and no class has.
constexpr std::string_view ofNoObjectHere =
    "action reference updateType upToDate overlayOpen mmVolume trackSize tileWrap controlStyle fileVersionInfo";

// What the system refuses to set, by the error that it raises.
const std::map<int, std::string_view> refusedBySystem = {
    {8021,
     "SysGrid SysGridSnap SysGridSpacing SysRuler SysLevel SysTool SysShowMRUFiles SysReaderRightClick "
     "SysAuthorRightClick StartupReaderRightClick StartupAuthorRightClick"},
    {8005,
     "SysCatalogPresent SysCatalogShown SysExtPropertiesPresent SysExtPropertiesShown SysBookExplorerPresent "
     "SysBookExplorerShown SysToolTips StartupToolTips SysActionsPresent SysActionsShown SysSimPresent SysSimShown"},
    {8044, "StartupIdleDelay"},
};

// They need a second window, a second printer or a page to scroll; without messages the reader takes no requests.
constexpr std::string_view notSetHere =
    "ActiveWindowHandle ActiveWindowHandle32 FocusWindow PrinterName SysPageScroll SysSuspendMessages";

// Returns a reference into the static tables, so the empty list has to be static as well. A
// property without samples can't be set by this sweep, and setAndRead() reports it.
const Samples& samplesFor(const PropertyRow& property)
{
    static const Samples none;
    if (const auto own = samplesOfProperty.find(property.word); own != samplesOfProperty.end())
        return own->second;
    const auto ofType = samplesOfType.find(std::abs(property.type));
    return ofType == samplesOfType.end() ? none : ofType->second;
}

// Both sides are evaluated, so that a sample such as page id 0 is compared in the form that the
// language gives to references. If either raises an error, the answer is no.
bool holds(const std::string& place, const std::string& sample)
{
    const auto held = evaluate(place), wanted = evaluate(sample);
    return held && wanted && AsciiCompare(*held, *wanted) == 0;
}

// Reports a difference with the value that is really there, or "an error" if it can't be read, and
// lets the caller go on. The text in when is put after the value.
bool expect(const std::string& place, const std::string& sample, const std::string& when = "")
{
    const bool isHeld = holds(place, sample);
    if (!isHeld)
        fail(place + " is " + evaluate(place).value_or("an error") + when + ", and not " + sample);
    return isHeld;
}

// Nothing: it takes none.
std::optional<std::string> setToAnother(const std::string& place, const PropertyRow& property)
{
    // A sample that the place holds already is passed over, for setting it would prove nothing.
    // One that is refused gives way to the next. That the set succeeded doesn't mean that the
    // value was kept; the caller has to read it.
    for (const std::string& sample : samplesFor(property))
        if (!holds(place, sample) && execute("set " + place + " to " + sample))
            return sample;
    return {};
}

// The sample that it holds now; nothing when the sweep has failed.
std::optional<std::string> setAndRead(const std::string& place, const PropertyRow& property)
{
    // Sets first and then reads the same place at once. Both kinds of failure, no sample taken and
    // a different value read, are reported here, so callers needn't report them again.
    const auto sample = setToAnother(place, property);
    if (!sample)
        fail(place + " takes no new value: " + lastErrorText());
    return sample && expect(place, *sample) ? sample : std::nullopt;
}

// An empty list of classes means that the row holds for any class; otherwise both the property and
// the class must be listed.
bool isException(std::string_view property, std::string_view objectClass)
{
    return std::ranges::any_of(exceptions, [&](const auto& row) {
        return isAmong(property, row.properties) && (row.classes.empty() || isAmong(objectClass, row.classes));
    });
}

// False: no class has it.
bool keepInBook(const PropertyRow& property)
{
    // What each place took, kept until the book has been saved. All objects are set before one
    // save, which checks them together.
    std::map<std::string, std::string> sampleOfPlace;
    bool isHad = false;
    for (const std::string& object : objectOfEachClass()) {
        // Cuts at the first space: an expression that starts with "field id" gives "field", and
        // "this book" gives "this".
        const std::string place = property.word + " of " + object, objectClass = object.substr(0, object.find(' '));
        // No answer means that this class lacks the property. That is no fault as long as another
        // object has it.
        if (!evaluate(place))
            continue;
        // Noted before the exceptions are sorted out, so that a property found only on an excepted
        // class still counts as had.
        isHad = true;
        if (isException(property.word, objectClass))
            continue;
        const bool isOfShown = isAmong(property.word, ofShownText);
        // The page bears the name of the class, as addGraphic() has made it. The field must be on
        // show before these can be read or set, and multiSelect lets it have selected lines.
        if (isOfShown)
            run("go to page \"" + objectClass + "\"; fieldType of " + object + " = \"multiSelect\"");
        // Not looked for in the saved book: what a text has only while on show, and whether a
        // viewer is visible.
        const bool isSaved = !isOfShown && !(property.word == "visible" && objectClass == "viewer");
        // A value that was not even held at once has been reported already and is not reported a
        // second time from the saved book.
        if (const auto sample = setAndRead(place, property); sample && isSaved)
            sampleOfPlace[place] = *sample;
    }
    if (!isHad)
        return false;
    // The properties of the header need the whole book written anew; for the others saving the
    // changes must do. The places are still right in the reopened copy, since they go by id.
    saveAndReopen(isAmong(property.word, ofHeader) ? Saving::Whole : Saving::Changes);
    for (const auto& [place, sample] : sampleOfPlace)
        expect(place, sample, " in the saved book");
    return true;
}

// False: an open viewer doesn't have it either.
bool keepInWindow(const PropertyRow& property)
{
    // The second chance for a property that no object of the book could answer: some exist only
    // while a viewer has its window open.
    const std::string place = property.word + " of viewer \"o\"";
    // hideOnReader becomes true only when hiddenByHideOnReader is the property being tried, since
    // the script compares the two names. Selecting a word in the viewer's field gives the
    // properties of the caret and of the selected text something to refer to.
    run("hideOnReader of viewer \"o\" = (\"" + property.word
        + "\" = \"hiddenByHideOnReader\"); open viewer \"o\";"
          "currentPage of viewer \"o\" = page \"field\"; clientSize of viewer \"o\" = 3000,3000; show viewer \"o\";"
          "in viewer \"o\"; select word 1 of text of field \"o\"; end");
    const bool isHad = evaluate(place).has_value();
    if (isHad && !isException(property.word, "viewer"))
        setAndRead(place, property);
    // Closed also when the property wasn't there, so that the window isn't left open for the next
    // property.
    run("close viewer \"o\"");
    return isHad;
}

// Passes when no sample is taken and the last error is the one expected: StartupIdleDelay, for
// example, must fail with 8044. A sample that is accepted is reported too.
void expectRefusal(const PropertyRow& property, int error)
{
    if (setToAnother(property.word, property) || lastError() != error)
        fail(property.word + " is not refused with " + std::to_string(error));
}

}

// The build runs this one after each change of the table.
void answerProperties()
{
    // One row for each class of the table. The operators turn the names of its get and set
    // functions into text, which the message uses to say where a case is missing.
    const struct {
        std::string word;
        const char *get, *set;
    } classes[] = {
#define CLASS(number, name, word, kind, draw, pen, record, hit, messages, gets, sets) {AsciiLower(word), #gets, #sets},
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"
    };
    run("open viewer \"o\"");  // some of a viewer's are those of its window
    // Only this error means that the code has no case for the property. Others are accepted, as
    // they may come from the state that the object is in.
    const auto isUnknown = [] { return lastError() == int(ScriptError::PropertyNotSupported); };
    for (const std::string& object : objectOfEachClass()) {
        // Brings the expression to the word of the class table, in small letters. The book needs a
        // case of its own because its expression starts with "this".
        const std::string word = object == "this book" ? "book" : AsciiLower(object.substr(0, object.find(' ')));
        const auto* const row = std::ranges::find(classes, word, [](const auto& one) { return one.word; });
        // An object whose word has no row of its own can't be checked against a get or set
        // function.
        if (row == std::end(classes))
            continue;
        std::string names = evaluate("propertyList(" + object + ')').value_or("");
        // propertyList() separates the names with commas, while isAmong() is given lists with
        // spaces throughout this file.
        std::ranges::replace(names, ',', ' ');
        for (const PropertyRow& property : objectProperties()) {
            if (!isAmong(property.word, names))
                continue;
            const std::string place = property.word + " of " + object;
            // Asked of the reader for this object, as a property may be settable for one class and
            // not for another. An error gives no value and counts as not settable.
            const auto isSettable = evaluate("item 3 of propertyInfo(" + object + ", \"" + property.word + "\")");
            const char* missing = nullptr;
            // Reading is tried first. Setting is tried with the object's own value, so that the
            // sweep changes as little as it can, and one property gives at most one message for an
            // object.
            if (!evaluate(place) && isUnknown())
                missing = row->get;
            else if (isSettable == "true" && !execute("set " + place + " to " + place) && isUnknown())
                missing = row->set;
            if (missing)
                fail("pcode/properties.def says that a " + word + " has " + property.word + ", but " + missing
                     + " has no case for it");
        }
    }
}

// Runs through the settable properties with one book for each. A property that neither an object
// of the book nor an open viewer has is a fault, unless it is listed in ofNoObjectHere.
void keepProperties()
{
    for (const PropertyRow& property : objectProperties()) {
        if (!property.isSettable || isAmong(property.word, ofNoObjectHere))
            continue;
        // The viewer is opened only if nothing in the book had the property, because the second
        // call isn't made once the first has said yes.
        if (!keepInBook(property) && !keepInWindow(property))
            fail("nothing has " + property.word);
        // The samples may have changed names, sizes or colors that the next property depends on,
        // so it starts from a new copy.
        openFreshBook();
    }
}

// Unlike the properties of objects, these are tried in the same book one after the other and put
// back each time. They are read again at once, but not from a saved book.
void keepSystemProperties()
{
    run("go to page \"recordField\"");  // for a report to have fields
    for (const PropertyRow& property : systemProperties()) {
        if (!property.isSettable || isAmong(property.word, notSetHere))
            continue;
        // Finds the row whose list names the property; its key is the error that must be raised.
        const auto refused =
            std::ranges::find_if(refusedBySystem, [&](const auto& row) { return isAmong(property.word, row.second); });
        if (refused != refusedBySystem.end()) {
            expectRefusal(property, refused->first);
            continue;
        }
        // Kept as text for the last step; a property that can't be read is put back as an empty
        // text.
        const std::string before = evaluate(property.word).value_or("");
        setAndRead(property.word, property);
        // literalOf() makes a script literal of the old value, so that it can stand in the
        // statement. Without this step a changed unit or cursor would stay for the properties that
        // follow. If the old value is refused, run() reports it.
        run("set " + property.word + " to " + literalOf({before}));
    }
}

}
