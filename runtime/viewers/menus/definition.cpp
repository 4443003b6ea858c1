// Menu bars as books and libraries store them: a list of entries, or in old books a
// template with tables beside it. Places count from the beginning of the block, and
// none of them is trusted.

#include "runtime/viewers/inner/menus.h"

#include "common/records.h"
#include "platform/menu.h"

namespace runtime {
namespace {

using Bytes = std::span<const std::byte>;
using Entries = std::vector<MenuEntry>;

// Turns a stored menu into a list of MenuEntry. readMenuDefinition reads the common header and
// chooses the reader by the format. In an entry list each row is complete but for its texts. A
// template holds its items in one run, and TemplateReader must read them first, because the tables
// of keys, help texts and names refer to them by number. Texts are fetched by their place through
// Texts, which limits their total length. An error on the way gives up the whole menu, not just
// one entry.
enum class Format : uint16_t { Template, EntryList };

struct Header {
    uint32_t length = 0;  // of the whole block
    Format format{};

    // Names the stored fields in their order, for reading and for the stored size alike: 4 bytes
    // unused, 4 of length and 2 of format make 10.
    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.unused(4);  // version and type of the resource
        bytes.fields(h.length, h.format);
    }
};

struct ListHeader {
    Header header;
    uint16_t count = 0;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.header);
        bytes.unused(4);
        bytes.fields(h.count);
    }
};
// The common header's 10 bytes, 4 unused and 2 for the count. The rows begin right behind, so
// another size would shift all of them.
static_assert(storedSize<ListHeader>() == 16);

struct ListEntry {
    uint16_t caption = 0, name = 0, help = 0;  // places; 0: none
    uint16_t flags = 0, key = 0;

    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.caption, e.name, e.help, e.flags, e.key); }
};
static_assert(storedSize<ListEntry>() == 10);

struct TemplateHeader {
    Header header;
    uint16_t items = 0, keys = 0, names = 0, helps = 0;  // places; 0: no such table

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.header);
        bytes.unused(8);
        bytes.fields(h.items, h.keys);
        bytes.unused(2);
        bytes.fields(h.names, h.helps);
    }
};
// 10 bytes of header, 8 unused, 4 for two places, 2 unused and 4 for the other two.
static_assert(storedSize<TemplateHeader>() == 28);

// Before the items of a template: the bytes to pass over. Before names and help texts: their number.
struct TableHeader {
    uint16_t count = 0;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.unused(2);
        bytes.fields(h.count);
    }
};

struct KeysHeader {
    uint32_t count = 0;

    static constexpr void layout(auto& bytes, auto& h) { bytes.fields(h.count); }
};

struct KeyRow {
    uint16_t id = 0, key = 0;

    static constexpr void layout(auto& bytes, auto& r)
    {
        bytes.fields(r.id, r.key);
        bytes.unused(2);
    }
};

struct NameRow {
    uint16_t name = 0, id = 0;

    static constexpr void layout(auto& bytes, auto& r)
    {
        bytes.unused(2);
        bytes.fields(r.name);
        bytes.unused(2);
        bytes.fields(r.id);
    }
};

struct HelpRow {
    enum Kind : uint16_t { OfItem, OfPopup };

    uint16_t text = 0, kind = OfItem, id = 0;

    static constexpr void layout(auto& bytes, auto& r)
    {
        bytes.fields(r.text);
        bytes.unused(2);
        bytes.fields(r.kind, r.id);
    }
};

// A place beyond the end gives an empty rest, where subspan itself would be undefined. Reading
// from it then fails in the ordinary way.
Bytes from(Bytes block, size_t place) { return block.subspan(std::min(place, block.size())); }

// Entries may share texts. All sharing one of 60 KB would keep the reader busy for minutes.
class Texts {
public:
    explicit Texts(Bytes block) : block_(block), room_(mostPerByte * block.size()) {}

    Result<std::string> at(size_t place)
    {
        // Place 0 means that there is no text, which is no error and costs nothing.
        if (place == 0)
            return std::string();
        const Bytes rest = from(block_, place);
        const auto end = std::ranges::find(rest, std::byte{0});
        const auto length = size_t(end - rest.begin());
        // A text must end within the block, and what is left of the room must hold it.
        if (end == rest.end() || length > room_)
            return Status::Damaged;
        // A shared text is paid for each time. In a block of 2000 bytes the room is 32000, so a
        // text of 1000 characters can be fetched 32 times, and the next time the block counts as
        // damaged.
        room_ -= length;
        return std::string(reinterpret_cast<const char*>(rest.data()), length);
    }

private:
    static constexpr size_t mostPerByte = 16;

    Bytes block_;
    size_t room_;
};

// A header with a count, and as many rows behind it.
template<class Head, class Row> Result<std::vector<Row>> readTable(Bytes bytes)
{
    TRY_SET(const Head head, readRecord<Head>(bytes));
    std::vector<Row> rows;
    // The count comes from the block, so no memory is set aside for it beforehand. One that is too
    // high ends at the first row that can't be read.
    for (size_t i = 0; i < head.count; i++) {
        TRY_SET(const Row row, readRecord<Row>(from(bytes, storedSize<Head>() + i * storedSize<Row>())));
        rows.push_back(row);
    }
    return rows;
}

Result<Entries> readEntryList(Bytes block)
{
    TRY_SET(const auto rows, (readTable<ListHeader, ListEntry>(block)));
    Texts texts(block);
    Entries entries;
    for (const ListEntry& row : rows) {
        MenuEntry& entry = entries.emplace_back();
        entry.flags = row.flags;
        TRY_SET(entry.caption, texts.at(row.caption));
        TRY_SET(entry.name, texts.at(row.name));
        TRY_SET(entry.help, texts.at(row.help));
        // Only a missing name is made from the caption. One that is stored but empty stays empty.
        if (!row.name)
            entry.name = MakeMenuItemName(entry.caption);
        if (row.key)
            entry.keys.push_back(row.key);
    }
    return entries;
}

class TemplateReader {
public:
    explicit TemplateReader(Bytes block) : block_(block), texts_(block) {}

    Result<Entries> read()
    {
        TRY_SET(const TemplateHeader at, readRecord<TemplateHeader>(block_));
        // Items that would begin right at the end of the block mean an empty menu, not a damaged
        // one.
        if (at.items == at.header.length)
            return Entries();
        TRY(readItems(at.items));
        TRY(at.keys ? readKeys(from(block_, at.keys)) : Status::Ok);
        TRY(at.helps ? readHelps(from(block_, at.helps)) : Status::Ok);
        TRY(at.names ? readNames(from(block_, at.names)) : Status::Ok);
        // The entries are a member, which would be copied without the move. They are gone from the
        // reader afterwards, so it serves for one reading.
        return std::move(entries_);
    }

private:
    // From the number by which the tables know an entry to its index.
    using Numbers = std::map<uint16_t, size_t>;

    Status readItems(size_t place)
    {
        TRY_SET(const TableHeader skipped, readRecord<TableHeader>(from(block_, place)));
        RecordReader reader{from(block_, place + storedSize<TableHeader>() + skipped.count)};
        // Each pop-up opens a level, and each level has one last entry.
        for (int openLevels = 1; openLevels > 0;) {
            MenuEntry entry;
            uint16_t id = 0;
            reader.fields(entry.flags);
            const bool isPopup = entry.flags & MF_POPUP;
            // Pop-ups are stored without a number, so reading one here would eat the beginning of
            // the caption.
            if (!isPopup)
                reader.fields(id);
            // The caption stands in the run itself. The reader's rest reaches to the end of the
            // block, so the block's size less that rest is the present place.
            TRY_SET(entry.caption, texts_.at(block_.size() - reader.in.size()));
            // The reader hasn't moved while the text was fetched, so it passes over the caption
            // and its closing zero here.
            reader.unused(entry.caption.size() + 1);
            if (!reader.complete)
                return Status::Damaged;

            // Pop-ups get numbers in the order in which they come, from 512 on, and the help table
            // uses these. The entry is added further down, so the present size is its index. Where
            // two items share a number, the first keeps it.
            if (isPopup)
                popups_.emplace(uint16_t(firstMenuItemId + popups_.size()), entries_.size());
            else if (id == 0 && entry.caption.empty())
                entry.flags |= MF_SEPARATOR;
            else
                items_.emplace(id, entries_.size());
            openLevels += isPopup - bool(entry.flags & MF_END);
            entries_.push_back(std::move(entry));
        }
        return Status::Ok;
    }

    // A number that no entry has stands for the next higher one. Null behind the last.
    MenuEntry* find(const Numbers& numbers, uint16_t number)
    {
        // With the numbers 10 and 20, a row for 15 goes to 20 and one for 21 to none. The pointer
        // holds only because no entry is added once the items have been read.
        const auto found = numbers.lower_bound(number);
        return found == numbers.end() ? nullptr : &entries_[found->second];
    }

    Status readKeys(Bytes table)
    {
        TRY_SET(const auto rows, (readTable<KeysHeader, KeyRow>(table)));
        for (const KeyRow& row : rows)
            if (MenuEntry* const entry = find(items_, row.id))
                entry->keys.push_back(row.key);
        return Status::Ok;
    }

    Status readHelps(Bytes table)
    {
        TRY_SET(const auto rows, (readTable<TableHeader, HelpRow>(table)));
        for (const HelpRow& row : rows) {
            // A kind other than the two damages the whole block, unlike a number that finds
            // nothing.
            if (row.kind > HelpRow::OfPopup)
                return Status::Damaged;
            if (MenuEntry* const entry = find(row.kind == HelpRow::OfPopup ? popups_ : items_, row.id)) {
                TRY_SET(entry->help, texts_.at(row.text));
            }
        }
        return Status::Ok;
    }

    Status readNames(Bytes table)
    {
        TRY_SET(const auto rows, (readTable<TableHeader, NameRow>(table)));
        // Only items can be named here. Those without a row keep an empty name, since a template's
        // captions aren't made into names at this point.
        for (const NameRow& row : rows)
            if (MenuEntry* const entry = find(items_, row.id)) {
                TRY_SET(entry->name, texts_.at(row.name));
            }
        return Status::Ok;
    }

    Bytes block_;
    Texts texts_;
    Entries entries_;
    Numbers items_, popups_;
};

}

Result<std::vector<MenuEntry>> readMenuDefinition(std::span<const std::byte> block)
{
    // Both formats begin with this header, so their readers start again from the beginning of the
    // block.
    TRY_SET(const Header header, readRecord<Header>(block));
    if (header.format == Format::EntryList)
        return readEntryList(block);
    if (header.format == Format::Template)
        return TemplateReader(block).read();
    return Status::Damaged;
}

}
