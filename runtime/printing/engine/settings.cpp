// The print settings on their way into a book and back. A book may come from anywhere, so a
// value that no setter would have taken is loaded as its default.

#include "runtime/printing/inner/printrecords.h"

#include "base/model/book.h"
#include "base/model/store.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/shared/viewer.h"

#include <algorithm>
#include <tuple>

namespace runtime {

// Moves print settings between a book's properties and the one shared `settings`. Loading goes
// from raw bytes through `readRecord` and `checked`; saving writes the record, the condition and
// the field table as three properties. `SettingsInUse` swaps in the set of the current viewer's
// book, and `SavePrintSettings` refuses when that book isn't the one the set was loaded for.
PrintSettings settings;

namespace {

std::vector<std::byte> loadBlock(VALUE book, Property property)
{
    PrintBlock stored;
    if (!getProperty(0, book, property, 0, &stored) || !stored.block)
        return {};
    const GlobalBlock block(stored.block);
    // The stored length is capped by the block's real size: a length of 200 on a block of 114
    // bytes yields 114.
    const auto bytes = block.bytes().first(std::min<size_t>(stored.length, block.bytes().size()));
    return {bytes.begin(), bytes.end()};
}

Status saveBlock(Property property, const void* bytes, size_t length)
{
    const VIEWER& viewer = currentViewer();
    return setProperty(viewer.instance, viewer.bookRef, property, bytes, length).status();
}

StoredSettings checked(StoredSettings s)
{
    const StoredSettings usual;
    // Unsigned 16-bit lengths are widened to int first, so 40000 fails here instead of turning
    // negative as an int16_t.
    const auto fitsScripts = [](auto... lengths) { return ((lengths >= 0 && lengths <= INT16_MAX) && ...); };
    // Both fall back together, since the limit is on their product: 8 by 4 makes 32 and stays, 8
    // by 5 makes 40 and becomes 1 by 1.
    if (!isArrangement(s.across, s.down))
        s.across = usual.across, s.down = usual.down;
    if (s.groupsAcross < 1 || s.groupsAcross > mostGroupsAcross)
        s.groupsAcross = usual.groupsAcross;
    if (s.style < PrintStyle::Pages || s.style > PrintStyle::Groups)
        s.style = usual.style;
    // The scaling has three bits, so a book can hold 3 to 7, which name nothing. `setScaling`
    // leaves the other flags alone.
    if (s.scaling() > Scaling::PrinterMargins)
        s.setScaling(usual.scaling());
    if (const Margins& m = s.customMargins; !fitsScripts(int{m.left}, int{m.right}, int{m.top}, int{m.bottom}))
        s.customMargins = usual.customMargins;
    if (!fitsScripts(int{s.gutterWidth}, int{s.gutterHeight}))
        s.gutterWidth = usual.gutterWidth, s.gutterHeight = usual.gutterHeight;
    if (!fitsScripts(s.groupWidth, s.groupHeight))
        s.groupWidth = s.groupHeight = 0;
    if (!fitsScripts(s.labelWidth))
        s.labelWidth = usual.labelWidth;
    return s;
}

// The block's length counts, not the number in the settings.
std::vector<ReportField> fieldsIn(std::span<const std::byte> bytes)
{
    std::vector<ReportField> fields;
    // `subspan` is reached only after a whole record was read, so it can't run past the end.
    for (;; bytes = bytes.subspan(storedSize<ReportField>())) {
        const Result<ReportField> field = readRecord<ReportField>(bytes);
        if (!field || field->id == ReportField::endOfTable)
            return fields;
        fields.push_back(*field);
    }
}

// The defaults, when it has none.
PrintSettings settingsOfBook(VALUE book)
{
    PrintSettings loaded;
    // Without a readable record, the condition and the fields aren't looked at either.
    if (const Result<StoredSettings> stored = readRecord<StoredSettings>(loadBlock(book, Property::PrintSettings))) {
        const std::vector<std::byte> condition = loadBlock(book, Property::PrintCondition);
        loaded = {checked(*stored),
                  {reinterpret_cast<const char*>(condition.data()),
                   size_t(std::ranges::find(condition, std::byte{0}) - condition.begin())},
                  fieldsIn(loadBlock(book, Property::ReportFields))};
    }
    // How the reader looks at the preview of any book.
    loaded.showMargins = settings.showMargins;
    // Set for defaults too, or `SettingsInUse` would load them again each time.
    loaded.book = book;
    return loaded;
}

}

ShortRect ShortRect::of(const RECT& rect)
{
    const auto limited = [](LONG value) { return int16_t(std::clamp(value, INT16_MIN, INT16_MAX)); };
    return {limited(rect.left), limited(rect.top), limited(rect.right), limited(rect.bottom)};
}

SettingsInUse::SettingsInUse()
{
    // Nested uses for the same book find it in place and leave `others_` empty, so only the
    // outermost one swaps back.
    if (const VALUE book = currentViewer().bookRef; book != settings.book)
        others_ = std::exchange(settings, settingsOfBook(book));
}

SettingsInUse::~SettingsInUse()
{
    if (!others_)
        return;
    // The rest of the swapped-in set is dropped here, so changes to it last only if they were
    // saved before.
    others_->showMargins = settings.showMargins;
    settings = std::move(*others_);
}

Status SavePrintSettings()
{
    if (currentViewer().bookRef != settings.book)
        return Status::WrongState;
    settings.fieldCount = int16_t(settings.fields.size());
    const std::vector<std::byte> block = writeRecord<StoredSettings>(settings);
    TRY(saveBlock(Property::PrintSettings, block.data(), block.size()));
    const std::string& condition = settings.condition;
    // The closing zero is stored too: a condition of 5 characters takes 6 bytes, an empty one
    // takes none.
    TRY(saveBlock(Property::PrintCondition, condition.c_str(), condition.empty() ? 0 : condition.size() + 1));

    RecordWriter table;
    for (const ReportField& field : settings.fields)
        table.fields(field);
    // Two fields make three records, 168 bytes; no fields make an empty block without an end mark.
    if (ReportField end; !settings.fields.empty()) {
        end.id = ReportField::endOfTable;
        table.fields(end);
    }
    return saveBlock(Property::ReportFields, table.out.data(), table.out.size());
}

void saveChangedSettings()
{
    if (std::exchange(settings.changed, false)) {
        SavePrintSettings();
        return;
    }
    // A tuple of references: it compares the values, and assigning to it writes into the settings
    // themselves.
    const auto rangeOf = [](PrintSettings& s) { return std::tie(s.pageRange, s.reportRange, s.firstPage, s.lastPage); };
    PrintSettings stored = settingsOfBook(settings.book);
    if (rangeOf(stored) == rangeOf(settings))
        return;
    rangeOf(stored) = rangeOf(settings);
    // Asked before saving, while the answer is still the old one. If it can't be told, the book
    // counts as changed and the mark stays.
    const ARG wasChanged = getProperty(0, stored.book, Property::IsChanged).valueOr(1);
    // `SavePrintSettings` writes the shared set, so the book's own set with the new range stands
    // in for it.
    const Replaced<PrintSettings> onlyRange(settings, std::move(stored));
    if (SavePrintSettings() == Status::Ok && !wasChanged)
        (void)setProperty(0, settings.book, Property::ClearChanged, 0);
}

}
