// How properties are noted for undo: which can be, under what type of entry, and how
// their values are read and put back. A value is read through the record's class, and
// owns what it needs: its memory, and a use of each resource that it names.

#include "base/authoring/inner/authoring.h"

#include "base/display/geometry.h"
#include "base/model/button.h"
#include "base/model/fonts.h"
#include "base/model/resources.h"
#include "base/model/scripts.h"
#include "base/model/shapes.h"
#include "base/model/textrecords.h"
#include "base/model/vertices.h"
#include "base/tables/classkinds.h"
#include "base/text/selection.h"
#include "pcode/propertyrows.h"

#include <algorithm>

namespace base {
namespace {

// Sets the property again, from a value that says how.
template<class Value> struct Saved final : UndoStep {
    // Value brings its own read and putBack. putBack must be const in effect and leave the value
    // whole, since the destructor still has to free or release what the value owns after the entry
    // has been played.
    Value value;

    Status play(THREADREC&, OP record, const UNDOENTRY&) override { return value.putBack(record).status(); }
};

// The uses that keep resources in the book while only an entry names them.
class ResourceUses {
public:
    ResourceUses() = default;
    // The destructor gives back one use for each pair in held_. A copy would hold the same pairs
    // and give the same uses back a second time.
    ResourceUses(const ResourceUses&) = delete;
    ~ResourceUses()
    {
        for (const auto& [type, storedId] : held_)
            (void)ask(ResMgrReleaseRef, file_, type, storedId, 0);
    }

    // Takes one more use of the resource and notes it for the destructor. When a later add fails,
    // the ones before it are still in held_ and are released with the value.
    Status add(OP record, ResourceType type, uint16_t id)
    {
        file_ = fileOfRecord(record);
        // Room is made before the use is taken. If emplace_back had to allocate and threw after
        // ResMgrAddRef, the use would be in no list and never be released.
        held_.reserve(held_.size() + 1);
        // The resource manager is asked with the id plus one, so id 4 is counted as 5. The pair in
        // held_ keeps that same number, which lets the destructor pass it on unchanged.
        TRY(ask(ResMgrAddRef, file_, type, uint16_t(id + 1)));
        held_.emplace_back(type, uint16_t(id + 1));
        return Status::Ok;
    }

private:
    // One file serves all pairs in held_, and each add overwrites it. So all that goes into one
    // ResourceUses must come from records of the same file.
    ObjFile file_ = 0;
    std::vector<std::pair<ResourceType, uint16_t>> held_;
};

// `get` takes the buffer and its size.
Result<std::string> readText(auto get)
{
    // Not every class tells how much room it needs.
    STATUS status = STATUS(Status::BufferTooSmall);
    std::string text;
    // Tries buffers of 64, 2048 and 65535 bytes: the third size is 65536, which the minimum cuts
    // down to what 16 bits can hold. The next would be 2097152 and ends the loop. If even the
    // third is too small, that status is returned as the error.
    for (size_t size = 64; Status(status) == Status::BufferTooSmall && size < 2 * UINT16_MAX; size *= 32) {
        text.assign(std::min<size_t>(size, UINT16_MAX), '\0');
        // Cleared before each try, or the BufferTooSmall of the last one would still stand after a
        // get that succeeds without writing a status.
        status = 0;
        get(&status, text.data(), text.size());
    }
    TRY(status);
    // The buffer is longer than the text and padded with zeros. Going through c_str() cuts it at
    // the first zero, so that size() is the real length that putBack hands on.
    return std::string(text.c_str());
}

struct Text {
    Property setter{};
    std::string text;

    // Captions are read through a buffer under another name. Only objects are set by that one too.
    Status read(OP record, Property property, ARG)
    {
        const Property getter = property == Property::Name ? property : Property::CaptionText;
        // For an object, Caption is read and set again as CaptionText. For a book or a viewer it
        // is read as CaptionText but set as Caption. Name is the same both ways.
        setter = scriptedObjectAt(record, nearOffsetOf(record)) ? getter : property;
        TRY_SET(text, readText([&](STATUS* status, char* buffer, size_t size) {
                    return ObjSendMsgOP(status, Slot::Get, record, uint16_t(getter), toArg(buffer), ARG(size));
                }));
        return Status::Ok;
    }
    Result<ARG> putBack(OP record) const { return setProperty(record, setter, text.c_str(), text.size()); }
};

struct Password {
    uint16_t kind = 0;
    std::string text;

    Status read(OP book, Property property, ARG selector)
    {
        // The low word of the selector tells which password is meant. It is kept, because both the
        // get and the later set need it.
        kind = LOWORD(selector);
        TRY_SET(text, readText([&](STATUS* status, char* buffer, size_t size) {
                    // Kind and buffer size share one argument, the size in the high word. This
                    // relies on readText never offering more than 65535 bytes: 65536 would arrive
                    // as 0.
                    return ObjSendMsgOP(status, Slot::Get, book, uint16_t(property), MAKELONG(kind, size),
                                        toArg(buffer));
                }));
        return Status::Ok;
    }
    Result<ARG> putBack(OP book) const { return setProperty(book, Property::Password, kind, text.c_str()); }
};

// A record that the get fills and the set takes.
template<Property property, class Record> struct Filled {
    Record record{};

    Status read(OP object, Property, ARG) { return getProperty(object, property, &record).status(); }
    Result<ARG> putBack(OP object) const { return setProperty(object, property, &record); }
};

struct Script : Filled<Property::Script, SCRIPTDATA> {
    // The script data belongs to this value from the read on, and is freed when the entry goes,
    // whether it was played or not. Don't copy a Script, as both copies would free the same data.
    ~Script() { freeScriptData(&record); }
};

struct Pictures : Filled<Property::ButtonPictures, ButtonPictures> {
    ResourceUses uses;

    Status read(OP button, Property property, ARG selector)
    {
        TRY(Filled::read(button, property, selector));
        for (const RESSLOT& slot : record.slots)
            if (slot.storedId != 0)
                TRY(uses.add(button, slot.type, slot.storedId));
        return Status::Ok;
    }
};

struct Resource {
    Property property{};
    // Empty when the object had no resource. That is a state to return to as well: putBack then
    // passes a null pointer instead of a reference.
    std::optional<RESREF> resource;
    ResourceUses uses;

    Status read(OP object, Property which, ARG)
    {
        property = which;
        RESREF held;
        TRY_SET(const ARG hasOne, getProperty(object, property, &held));
        if (!hasOne || held.id == 0)
            return Status::Ok;
        resource = held;
        return uses.add(object, held.type, held.id);
    }
    Result<ARG> putBack(OP object) const { return setProperty(object, property, 0, resource ? &*resource : nullptr); }
};

// Or the character that is selected in its place.
struct InlineGraphic {
    RESREF resource;
    ResourceUses uses;

    Status read(OP field, Property property, ARG)
    {
        TRY(getProperty(field, property, &resource, selectedCharacter));
        // A plain character names no resource, so there is no use to take for it.
        return resource.type == plainCharacter ? Status::Ok : uses.add(field, resource.type, resource.id);
    }
    Result<ARG> putBack(OP field) const { return setProperty(field, Property::Graphic, &resource, selectedCharacter); }
};

struct Shape {
    std::vector<POINT> vertices;
    // The vertices of an arc or pie don't tell on which ellipse they lie.
    std::optional<SweepRecord> sweep;
    // Used only together with sweep. For other shapes putBack sets the vertices alone, and stays
    // at zero where the object has no line ends.
    LINENDINFO ends{};

    Status read(OP object, Property, ARG)
    {
        vertices = GraphicMapVertices(object);
        if (isSweep(classOf(object)))
            sweep = sweepOf(object);
        if (const LINENDINFO* const present = lineEndsOf(object))
            ends = *present;
        return Status::Ok;
    }
    Result<ARG> putBack(OP object) const
    {
        if (!sweep)
            return setProperty(object, Property::Vertices, vertices.data(), vertices.size());
        // A sweep goes back by its own record and the line ends, and the vertices read before are
        // not used. The 1 only fills the Result, of which play looks at the status.
        TRY(restoreSweep(object, *sweep, ends));
        return 1;
    }
};

struct Ends {
    LineEnd start{}, end{};

    Status read(OP object, Property property, ARG) { return getProperty(object, property, &start, &end).status(); }
    Result<ARG> putBack(OP object) const { return setProperty(object, Property::LineEnds, &start, &end); }
};

// Each puts the property's present value into an entry.
using Reader = Status (*)(UNDOENTRY& entry, OP record, Property property, ARG selector);

// The entry gets the value only after a successful read. On failure the value is destroyed here,
// which releases whatever it had already taken, and entry.data stays as it was.
template<class Value> Status keep(UNDOENTRY& entry, OP record, Property property, ARG selector)
{
    auto saved = std::make_unique<Saved<Value>>();
    TRY(saved->value.read(record, property, selector));
    entry.data = std::move(saved);
    return Status::Ok;
}

// For values that fit into one ARG. One entry type can cover several properties, such as the four
// colors of a background, so second tells which of them first belongs to.
Status number(UNDOENTRY& entry, OP record, Property property, ARG)
{
    TRY_SET(entry.first, getProperty(record, property));
    entry.second = ARG(property);
    return Status::Ok;
}

Status bounds(UNDOENTRY& entry, OP object, Property property, ARG)
{
    RECT rect;
    TRY(getProperty(object, property, &rect));
    // The rectangle is packed as two corners, left and top in first, right and bottom in second,
    // so no separate data is needed.
    entry.first = packPoint(rect.left, rect.top);
    entry.second = packPoint(rect.right, rect.bottom);
    return Status::Ok;
}

Status size(UNDOENTRY& entry, OP record, Property property, ARG)
{
    TRY_SET(const ARG packed, getProperty(record, property));
    // Splits the packed pair: 0x00F00140 gives 320 in first and 240 in second.
    entry.first = LOWORD(packed);
    entry.second = HIWORD(packed);
    return Status::Ok;
}

Status vertex(UNDOENTRY& entry, OP object, Property property, ARG index)
{
    // Set before the get, which uses it as the index. Only the low word counts, so 0x00020003
    // means vertex 3.
    entry.second = LOWORD(index);
    TRY_SET(entry.first, getProperty(object, property, 0, entry.second));
    return Status::Ok;
}

// One row of a table: when one of these properties is about to change, read notes its value in an
// entry of this type. A property in no row of its table isn't noted.
struct Recipe {
    UndoType type;
    Reader read;
    std::vector<Property> properties;
};

using P = Property;

// clang-format off
const Recipe ofObjects[] = {
    {UndoType::Property,        number,         pcode::propertiesWith(pcode::Undone)},
    {UndoType::Bounds,          bounds,         {P::Bounds}},
    {UndoType::Name,            keep<Text>,     {P::Name}},
    {UndoType::Caption,         keep<Text>,     {P::Caption, P::CaptionText}},
    {UndoType::Script,          keep<Script>,   {P::Script}},
    {UndoType::Font,            keep<Filled<P::FontDescriptor, FDESC>>,
                                                {P::FontFace, P::FontSize, P::FontStyle, P::FontDescriptor}},
    {UndoType::ParagraphFormat, keep<Filled<P::ParagraphFormat, PARAGRAPHFORMAT>>, {P::ParagraphFormat}},
    {UndoType::ButtonPictures,  keep<Pictures>, {P::ButtonPictures}},
    {UndoType::InlineGraphic,   keep<InlineGraphic>, {P::Graphic}},
    {UndoType::DragImage,       keep<Resource>, {P::DragImage}},
    {UndoType::NoDropImage,     keep<Resource>, {P::NoDropImage}},
    // The number of sides doesn't tell where the corners were, nor a vertex without its index.
    {UndoType::Shape,           keep<Shape>,    {P::Vertices, P::Polysides, P::Vertex}},
    {UndoType::LineEnds,        keep<Ends>,     {P::LineEnds}},
};
const Recipe ofBooks[] = {
    {UndoType::BookCaptionShown, number,         {P::CaptionShown}},
    {UndoType::BookText,         keep<Text>,     {P::Caption}},
    {UndoType::BookSize,         size,           {P::Size}},
    {UndoType::BookScript,       keep<Script>,   {P::Script}},
    {UndoType::BookPassword,     keep<Password>, {P::Password}},
    {UndoType::BookProperty,     number,         {P::HotwordStyle, P::SaveOnClose, P::SolidColorsEnabled}},
};
const Recipe ofPages[] = {
    {UndoType::PageName,       keep<Text>,   {P::Name}},
    {UndoType::PageScript,     keep<Script>, {P::Script}},
    {UndoType::PageStoreImage, number,       {P::StoreImage}},
};
const Recipe ofBackgrounds[] = {
    {UndoType::BackgroundName,       keep<Text>,   {P::Name}},
    {UndoType::BackgroundScript,     keep<Script>, {P::Script}},
    {UndoType::BackgroundColor,      number,       {P::FillColor, P::StrokeColor, P::RgbFill, P::RgbStroke}},
    {UndoType::BackgroundPattern,    number,       {P::Pattern}},
    {UndoType::BackgroundStoreImage, number,       {P::StoreImage}},
    {UndoType::BackgroundSize,       size,         {P::Size}},
};
const Recipe ofViewers[] = {
    {UndoType::ViewerName,     keep<Text>, {P::Name}},
    {UndoType::ViewerCaption,  keep<Text>, {P::Caption}},
    {UndoType::ViewerProperty, number,     {P::BorderStyle, P::Style, P::ImageBuffers, P::AuthorStatusBar,
                                            P::ReaderStatusBar, P::CaptionBar}},
};
// Used when a single vertex is set and its index is known, so that one point is enough and not the
// whole shape.
const Recipe ofVertices[] = {{UndoType::Vertex, vertex, {P::Vertex}}};
// clang-format on

Status record(THREADREC* given, std::span<const Recipe> recipes, OP record, Property property, ARG selector)
{
    // As with all that scripts set.
    if (!given && !storeContext.notingThread())
        return Status::Ok;
    // The first row that lists the property wins, so the order of rows matters if a property
    // stands in two of them.
    const auto recipe =
        std::ranges::find_if(recipes, [&](const Recipe& r) { return std::ranges::count(r.properties, property); });
    // Without a row the thread stays null, and the next condition returns before it looks at
    // recipe. Keep that order, as recipe would otherwise be read past the end of the table.
    THREADREC* const thread = recipe == recipes.end() ? nullptr : recorderOf(given, record);
    if (!thread || (recipe->type == UndoType::Shape && !(factsOf(classOf(record)).pen & PenPlace::OnPoints)))
        return Status::Ok;

    UNDOENTRY entry;
    entry.type = recipe->type;
    STATUS status = 0;
    // Reads the value as it is now, so this has to run before the property is changed. A failure
    // lands in status, where lack of memory is told apart from other errors.
    answer(&status, [&] { return Result<void>(recipe->read(entry, record, property, selector)); });
    if (Status(status) == Status::NoMemory)
        return undoOutOfMemory(*thread);
    // Any other failure goes to the caller and nothing is added; the unfinished entry is dropped
    // with its data.
    TRY(status);
    return addUndoEntry(*thread, record, std::move(entry));
}

}

Result<void> UndoSaveObjectState(OP object, Property property, int)
{
    return record(nullptr, ofObjects, object, property, 0);
}

Result<void> UndoRecordBeforeSet(OP object, Property property, ARG selector, int)
{
    // The tables are arrays of different lengths, so one is turned into a span by hand to give
    // both branches a common type.
    return record(nullptr, property == Property::Vertex ? ofVertices : std::span<const Recipe>(ofObjects), object,
                  property, selector);
}

Result<void> UndoRecordProperty(OP owner, ObjectClass recordClass, Property property, ARG selector)
{
    // Stays empty for any other class. The search then finds no row, and the call returns Ok
    // without noting anything.
    std::span<const Recipe> recipes;
    if (recordClass == ObjectClass::Book)
        recipes = ofBooks;
    else if (recordClass == ObjectClass::Page)
        recipes = ofPages;
    else if (recordClass == ObjectClass::Background)
        recipes = ofBackgrounds;
    else if (recordClass == ObjectClass::Viewer)
        recipes = ofViewers;
    return record(nullptr, recipes, owner, property, selector);
}

Result<void> UndoRecordShape(THREADREC* thread, OP object)
{
    // Vertices stands for the shape as a whole here. With a thread given, record skips its test
    // for a noting thread and leaves the choice to recorderOf.
    return record(thread, ofObjects, object, Property::Vertices, 0);
}

}
