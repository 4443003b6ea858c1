// The line tables of all loaded texts. A record only says that it has one; the table is found by
// book, layer and id, so that a copy of the record, or one that was saved like that, gets nobody else's.
//
// A field has one table at a time, a record field that of one page. What a reader has chosen in a list is kept
// when the table goes, and is in the next one again. So is the place to which he has scrolled a single line, while two
// windows show two pages or the book goes on under a new name.

#include "base/text/inner/linetable.h"

#include "base/model/fieldviews.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/requests.h"
#include "base/model/stored.h"
#include "base/tables/classkinds.h"
#include "platform/text.h"

#include <bit>
#include <map>
#include <unordered_map>

namespace base {
namespace {

std::unordered_map<uint64_t, LINETABLE> tables;
// Tells texts that one has come or gone.
uint32_t tableChanges = 1;

uint64_t keyOf(const FieldRecord& record)
{
    return uint64_t{fileOfRecord(&record)} << 48 | uint64_t{HIWORD(handleOfRecord(&record))} << 32 | record.id;
}

uint32_t pageIdOf(const FieldRecord& record, OP holder)
{
    return classOf(&record) == ObjectClass::RecordField && classOf(holder) == ObjectClass::Page ? layerOf(holder).id + 1
                                                                                                : 0;
}

// Null when the record has none for the text in that holder.
LINETABLE* findLineTable(const FieldRecord& record, OP holder)
{
    const auto found = record.lineTable ? tables.find(keyOf(record)) : tables.end();
    return found != tables.end() && found->second.pageId == pageIdOf(record, holder) ? &found->second : nullptr;
}

// Of a field without a line table.
struct FieldView {
    std::vector<size_t> chosenLines;
    int firstVisible = 0;
    uint16_t topLine = 0;  // not 0 only until a copy of the book is shown
};

// By ids, which a copy of the book has too.
struct FieldName {
    ObjectClass layerClass;
    uint32_t layerId, id, pageId;

    FieldName(const FieldRecord& field, uint32_t ofPage)
        : layerClass(classOf(principalOf(&field))),
          layerId(layerOf(principalOf(&field)).id),
          id(field.id),
          pageId(ofPage)
    {
    }
    auto operator<=>(const FieldName&) const = default;
};

using FieldViews = std::map<FieldName, FieldView>;
std::map<uint32_t, FieldViews> viewsOfBooks;      // by serial number
std::map<std::string, FieldViews> viewsOfCopies;  // by path; nobody has opened them yet

FieldViews& viewsOf(const BookEntry& book)
{
    const auto [views, isNew] = viewsOfBooks.try_emplace(book.serial);
    if (isNew && !viewsOfCopies.empty())
        if (auto copy = viewsOfCopies.extract(CharUpper(book.path)))
            views->second = std::move(copy.mapped());
    return views->second;
}

std::vector<size_t> chosenLinesOf(const FieldRecord& field, const LINETABLE& table)
{
    std::vector<size_t> chosen;
    for (size_t line = 0; isList(field) && line < table.lines.size(); line++)
        if (table.lines[line].selected)
            chosen.push_back(line);
    return chosen;
}

FieldView viewOf(const FieldRecord& field, const LINETABLE& table)
{
    return {chosenLinesOf(field, table), table.lines[0].first};
}

enum class Lines { OfOtherPage, Gone };

void rememberLines(const FieldRecord& field, Lines next)
{
    const auto table = field.lineTable ? tables.find(keyOf(field)) : tables.end();
    if (table == tables.end())
        return;
    FieldView view = viewOf(field, table->second);
    if (next == Lines::Gone)
        view.firstVisible = 0;
    const bool isWorthIt = !view.chosenLines.empty() || view.firstVisible != 0;
    if (const BookEntry* const book = isWorthIt ? BookFindByNumber(fileOfRecord(&field)) : nullptr)
        viewsOf(*book)[{field, table->second.pageId}] = std::move(view);
}

FieldView takeView(const FieldRecord& field, uint32_t pageId)
{
    const BookEntry* const book = BookFindByNumber(fileOfRecord(&field));
    const auto view = book ? viewsOf(*book).extract({field, pageId}) : FieldViews::node_type();
    return view ? view.mapped() : FieldView();
}

}

bool mayHaveMoreLines(const FieldRecord& field, size_t lines)
{
    // Counted seldom: it takes as long as to make some lines for each table.
    if (lines < tables.size() || !std::has_single_bit(lines))
        return lines < mostLines;
    constexpr size_t mostOfLayer = 0x10000;
    constexpr int idBits = 32;
    const uint64_t own = keyOf(field);
    size_t all = lines;
    for (const auto& [key, table] : tables)
        all += key != own && key >> idBits == own >> idBits ? table.lines.size() : 0;
    return all <= mostOfLayer;
}

bool isList(const FieldRecord& field) { return field.selectsLines && !field.dropDown; }

LINETABLE* TextLines::lineTable() const
{
    if (std::exchange(tableChanges_, tableChanges) != tableChanges)
        table_ = record_ ? findLineTable(*record_, holder_) : nullptr;
    return table_;
}

LINETABLE& TextLines::ensureLineTable()
{
    if (LINETABLE* const table = lineTable())
        return *table;
    const uint32_t pageId = pageIdOf(*record_, holder_);
    rememberLines(*record_, Lines::OfOtherPage);
    LINETABLE& table = tables[keyOf(*record_)] = {{defaultLineMetrics()}, pageId};
    const FieldView view = takeView(*record_, pageId);
    table.lines[0].first = view.firstVisible;
    tableChanges++;
    record_->lineTable = 1;
    markLayoutStale();
    chooseLines(view.chosenLines);
    return table;
}

std::vector<size_t> TextLines::chosenLines()
{
    return isList(*record_) ? chosenLinesOf(*record_, ensureLineTable()) : std::vector<size_t>();
}

void TextLines::chooseLines(std::span<const size_t> chosen)
{
    if (chosen.empty())
        return;
    std::vector<TextLine>& lines = ensureLineTable().lines;
    for (const size_t line : chosen) {
        lines.resize(std::max(lines.size(), line + 1), defaultLineMetrics());
        lines[line].selected = true;
    }
}

void forgetChosenLines(FieldRecord& field, OP holder)
{
    if (LINETABLE* const table = findLineTable(field, holder))
        for (TextLine& line : table->lines)
            line.selected = false;
    else
        takeView(field, pageIdOf(field, holder));
}

void freeLineTable(OP record)
{
    FieldRecord& field = fieldOf(record);
    // The table may be that of another page than the one whose text has gone.
    rememberLines(field, Lines::Gone);
    tables.erase(keyOf(field));
    field.lineTable = 0;
    field.layoutStale = true;
    field.layoutComplete = false;
    tableChanges++;
}

void loadLines(OP record)
{
    FieldRecord& field = fieldOf(record);
    field.lineTable = field.topLine = 0;
    field.layoutComplete = false;
    field.layoutStale = field.overlapUnknown = true;
    const BookEntry* const book = BookFindByNumber(fileOfRecord(record));
    if (!book)
        return;
    FieldViews& views = viewsOf(*book);
    if (const auto view = views.find({field, 0}); view != views.end())
        field.topLine = std::exchange(view->second.topLine, 0);
}

void forgetFieldViews(const BookEntry& book) { viewsOfBooks.erase(book.serial); }

void noteFieldsSavedAs(const BookEntry& book, const std::string& path)
{
    FieldViews views = viewsOf(book);
    const auto note = [&](OP object) {
        if (!isTextClass(classOf(object)))
            return false;
        const FieldRecord& field = fieldOf(object);
        if (const auto table = tables.find(keyOf(field)); field.lineTable && table != tables.end())
            views[{field, table->second.pageId}] = viewOf(field, table->second);
        // That of a record field is in the texts of its pages.
        if (classOf(object) == ObjectClass::Field && field.topLine != 0)
            views[{field, 0}].topLine = field.topLine;
        return false;
    };
    enumerateLayers(&book, [&](LAYERENTRY& layer) {
        if (layer.record)
            (void)forEachObject(layer.record, {.skipHotwords = true}, note);
        return true;
    });
    viewsOfCopies[CharUpper(path)] = std::move(views);
}

}
