// A book's lists of pages and backgrounds, and their names.

#include "tests/base/books/openbook.h"

#include "base/books/inner/pagelist.h"
#include "base/model/layer.h"
#include "base/store/classfacts.h"
#include "base/tables/notice.h"
#include "platform/test.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace {

struct Page {
    uint32_t number = 0, background = 0;
    std::string name = {};
    int named = 0;  // when
    bool skipped = false;
};

// The pages of a book, kept in the plainest way.
struct Model {
    // A position beyond the end appends, here as in the book. Background 0 asks for a new one;
    // otherwise the page shares that of a page picked at random. Numbers are given in sequence and
    // not used again after a deletion, so the model can foretell them.
    void add(size_t position, bool onNewBackground)
    {
        const size_t like = pick(pages.size());
        const OH background =
            onNewBackground ? 0 : OH(must(getProperty(book.file(), book.page(like), Property::BackgroundHandle)));
        book.send(StoreMessage::NewPage, background, position);
        const Page made{nextPage++, onNewBackground ? nextBackground++ : pages[like].background};
        pages.insert(pages.begin() + ptrdiff_t(std::min(position, pages.size())), made);
    }

    // The book answers whether the background went with the page. The model counts after its own
    // erase, so a count of 0 means that no other page lay on it.
    void remove(size_t position)
    {
        const Page gone = pages[position];
        pages.erase(pages.begin() + ptrdiff_t(position));
        PagePlace place;
        const bool wasAlone = std::ranges::count(pages, gone.background, &Page::background) == 0;
        REQUIRE(book.send(StoreMessage::DeletePage, gone.number, &place) == wasAlone);
        REQUIRE(place.pagePosition == position);
    }

    // The target counts in the list without the moved page, hence the erase before the insert. In
    // a list of 0, 1, 2, moving from 0 to 1 gives 1, 0, 2.
    void move(size_t from, size_t to)
    {
        book.send(StoreMessage::MovePage, from, to);
        const Page moved = pages[from];
        pages.erase(pages.begin() + ptrdiff_t(from));
        pages.insert(pages.begin() + ptrdiff_t(std::min(to, pages.size())), moved);
    }

    void reorder()
    {
        std::vector<uint16_t> positions;
        for (uint16_t i = 0; i < pages.size(); i++)
            if (pick(3) == 0)
                positions.push_back(i);
        std::vector<uint16_t> order(positions.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::shuffle(order, random);
        const PageOrder request{positions, order};
        book.send(StoreMessage::ReorderPages, 0, &request);
        const auto before = pages;
        // The page for positions[k] comes from positions[order[k]]: positions 1, 4, 6 with order
        // 2, 0, 1 put the page of 6 at 1, that of 1 at 4 and that of 4 at 6. The copy is needed
        // because places already filled are read again.
        for (size_t k = 0; k < order.size(); k++)
            pages[positions[k]] = before[positions[order[k]]];
    }

    // Few names: they are shared, and many have the same hash.
    void rename(size_t position)
    {
        pages[position].name = pick(8) ? "page " + std::to_string(pick(400)) : "";
        pages[position].named = ++clock;
        book.rename(position, pages[position].name.c_str());
    }

    void skip(size_t position)
    {
        pages[position].skipped = pick(4) != 0;
        must(setProperty(book.file(), book.page(position), Property::SkipNavigation, pages[position].skipped));
    }

    // The position that a look-up leaves, or -1.
    int found(StoreMessage message, Argument by, Argument key)
    {
        const auto page = sendMessage(book.op(), message, by, key);
        REQUIRE((page || page.status() == Status::NotFound));
        return page ? lastLookup.index : -1;
    }
    int found(PageBy by, Argument key) { return found(StoreMessage::FindPage, by, key); }

    // Tries from itself first, so a search for the next page starts at i + 1. It looks at no more
    // than count pages, which ends a wrapping search after one round. With 4 pages, a step of -1
    // from 0 wraps to (0 - 1 + 4) % 4 = 3.
    int firstWhere(int from, int step, bool wraps, auto wanted) const
    {
        const int count = int(pages.size());
        for (int n = 0, i = from; n < count && i >= 0 && i < count;
             n++, i = wraps ? (i + step + count) % count : i + step)
            if (wanted(pages[size_t(i)]))
                return i;
        return -1;
    }

    void comparePage(int i)
    {
        CAPTURE(i);
        const Page& page = pages[size_t(i)];
        const OH handle = book.page(size_t(i));
        // page() has just filled lastLookup, so its fields must be compared before the next
        // look-up overwrites them.
        REQUIRE(lastLookup.id == page.number);
        REQUIRE(lastLookup.backgroundId == page.background);
        REQUIRE(found(PageBy::Id, page.number) == i);
        REQUIRE(book.send(StoreMessage::FindLayerPosition, 1, handle) == i);

        const auto alike = [&](const Page& other) { return other.background == page.background; };
        REQUIRE(found(PageBy::BackgroundId, page.background) == firstWhere(0, 1, false, alike));
        REQUIRE(found(PageBy::NextOfBackground, i) == firstWhere(i + 1, 1, false, alike));
        REQUIRE(found(PageBy::PreviousOfBackground, i) == firstWhere(i - 1, -1, false, alike));
        // The index is the number of earlier pages on the same background: with backgrounds 5, 8,
        // 5 the page at position 2 has index 1. The name is for the look-up by name further down.
        const PageOfBackground nth{page.background, uint16_t(std::count_if(pages.begin(), pages.begin() + i, alike)),
                                   page.name.c_str()};
        REQUIRE(found(PageBy::IndexInBackground, &nth) == i);

        const auto shown = [](const Page& other) { return !other.skipped; };
        // Navigation starts with the given page itself, so an unskipped page finds itself, and it
        // goes round past either end.
        REQUIRE(found(StoreMessage::NavigatePages, PageBy::NextUnskipped, i) == firstWhere(i, 1, true, shown));
        REQUIRE(found(StoreMessage::NavigatePages, PageBy::PreviousUnskipped, i) == firstWhere(i, -1, true, shown));
        if (page.name.empty())
            return;
        const auto namesake = [&](const Page& other) { return other.name == page.name; };
        // Pages of another name rank as INT_MAX, so the minimum is the namesake that was named
        // first, wherever it stands in the list.
        const auto oldest =
            std::ranges::min_element(pages, {}, [&](const Page& p) { return namesake(p) ? p.named : INT_MAX; });
        REQUIRE(found(PageBy::Name, page.name.c_str()) == oldest - pages.begin());
        // Within a background the first namesake in list order is expected, not the one named
        // first.
        if (i % 16 == 0)
            REQUIRE(found(PageBy::NameInBackground, &nth)
                    == firstWhere(0, 1, false, [&](const Page& p) { return alike(p) && namesake(p); }));
    }

    void compare()
    {
        std::set<uint32_t> backgrounds;
        for (const Page& page : pages)
            backgrounds.insert(page.background);
        REQUIRE(book.get(Property::PageCount) == ARG(pages.size()));
        REQUIRE(book.get(Property::BackgroundCount) == ARG(backgrounds.size()));
        for (int i = 0; i < int(pages.size()); i++)
            comparePage(i);
        REQUIRE(found(PageBy::Index, pages.size()) == -1);
        REQUIRE(found(PageBy::Id, nextPage) == -1);
        REQUIRE(checkBook(book.file()) == "");
    }

    size_t pick(size_t count) { return random() % count; }

    OpenBook book;
    std::vector<Page> pages = {{}};
    uint32_t nextPage = 1, nextBackground = 1;
    int clock = 0;
    std::mt19937 random{7};
};

std::vector<int> chunkSizes(OpenBook& book)
{
    std::vector<int> sizes;
    for (const auto& chunk : must(PageList::of(book.op(), LayerList::Pages)).directory())
        sizes.push_back(chunk.count);
    return sizes;
}

}

TEST_CASE("pages that are added, moved, named and deleted at random are found as in a plain list")
{
    Model model;
    for (int i = 0; i < 600; i++) {
        // Up to two places past the end are asked for as well. The first four rounds bring the
        // backgrounds to five, which the later pages share.
        model.add(model.pick(model.pages.size() + 3), i < 4);
        model.rename(model.pick(model.pages.size()));
    }
    model.compare();
    for (int round = 0; round < 3; round++) {
        // A round deletes 250 pages and adds 84, so the 601 pages shrink to 435, 269 and at last
        // 103.
        for (int i = 0; i < 250; i++) {
            const auto any = [&] { return model.pick(model.pages.size()); };
            model.move(any(), model.pick(model.pages.size() + 3));
            model.rename(any());
            model.skip(any());
            // From the front too, so that whole chunks become empty.
            model.remove(round == 1 ? 0 : any());
            if (i % 3 == 0)
                model.add(any(), i % 15 == 0);
        }
        model.reorder();
        model.compare();
        model.book.saveAndReopen();
        model.compare();
    }
}

TEST_CASE("a full chunk gives an entry to a neighbour before it is split")
{
    OpenBook book;
    // With the book's first page this makes 256, one full chunk.
    book.addPages(255);
    const auto addAt = [&](int position) {
        book.send(StoreMessage::NewPage, book.background(), position);
        return chunkSizes(book);
    };
    SUBCASE("with a neighbour")
    {
        // At the very end the full chunk is left alone and the page starts a chunk of its own.
        CHECK(addAt(256) == std::vector{256, 1});
        // The full chunk passes an entry on and takes the new one: 256 - 1 + 1 and 1 + 1.
        CHECK(addAt(10) == std::vector{256, 2});
    }
    SUBCASE("without one")
    {
        // The chunk is split into halves of 128, and the new page goes into the first.
        CHECK(addAt(10) == std::vector{129, 128});
        book.addPages(128);
        // The chunks now hold 129 and 256, so position 300 lies in the second, full one. It gives
        // an entry to the chunk before it, which grows to 130.
        CHECK(addAt(300) == std::vector{130, 256});
    }
}

TEST_CASE("the list of backgrounds outgrows its first directory")
{
    OpenBook book;
    OH last = 0;
    for (int i = 0; i < 4 * 64 + 1; i++)
        last = OH(book.send(StoreMessage::NewPage, 0, 0));
    const ARG background = must(getProperty(book.file(), last, Property::BackgroundHandle));
    // The pages go in at the front, but their backgrounds are listed in the order they were made.
    // After background 0 come 257 new ones, so the last is at position 257.
    CHECK(book.send(StoreMessage::FindLayerPosition, 0, background) == 4 * 64 + 1);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("when all pages are skipped, navigation ends at the fallback")
{
    OpenBook book;
    book.addPages(3);
    for (uint32_t number = 0; number < 4; number++)
        book.send(StoreMessage::SetPageSkipped, number, 1);
    // The low word is the direction and the high word the fallback. The search starts at page 3,
    // yet the answer is page 2, so the fallback is not just the start.
    CHECK(book.send(StoreMessage::NavigatePages, MAKELONG(uint16_t(PageBy::NextUnskipped), 2), 3) == book.page(2));
}

TEST_CASE("the hidden page is made once, and is in no list")
{
    OpenBook book;
    CHECK(book.get(Property::HasHiddenPage) == 0);
    const ARG hidden = book.send(StoreMessage::FindPage, PageBy::Hidden);
    CHECK(lastLookup.index == noPosition);
    book.addPages(1);
    book.saveAndReopen();
    CHECK(book.send(StoreMessage::FindPage, PageBy::Hidden) == hidden);
    CHECK(book.get(Property::PageCount) == 2);
    CHECK(book.get(Property::BackgroundCount) == 1);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("what would spoil the list is refused")
{
    OpenBook book;
    PagePlace place;
    CHECK(sendMessage(book.op(), StoreMessage::DeletePage, 0, &place).status() == Status::OnlyPage);
    book.addPages(2);
    CHECK(sendMessage(book.op(), StoreMessage::DeletePage, 7, &place).status() == Status::NotFound);
    CHECK(sendMessage(book.op(), StoreMessage::NewPage, book.page(0), 0).status() == Status::Damaged);

    // In turn: an index used twice, an index beyond the two positions, a position given twice, and
    // position 3 in a book of three pages.
    const std::vector<uint16_t> cases[][2] = {{{0, 1}, {1, 1}}, {{0, 1}, {2, 0}}, {{1, 1}, {1, 0}}, {{1, 3}, {1, 0}}};
    for (const auto& [positions, order] : cases) {
        const PageOrder request{positions, order};
        CHECK(!sendMessage(book.op(), StoreMessage::ReorderPages, 0, &request));
    }
    book.send(StoreMessage::SetNextId, 1, 0xFFFF0000);
    CHECK(sendMessage(book.op(), StoreMessage::NewPage, book.background(), 0).status() == Status::TooLarge);
    CHECK(book.pageNumbers() == std::vector<uint32_t>{0, 1, 2});
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("a background whose count of pages is too low stays while a page lies on it")
{
    OpenBook book;
    book.addPages(2);
    // Three pages share the background. Going by the count alone, deleting one would bring 1 down
    // to 0 and take the background from the other two.
    backgroundOf(must(lockRecord(book.file(), book.background())).op()).pageCount = 1;
    CHECK(book.send(StoreMessage::DeletePage, 1) == 0);
    CHECK(book.get(Property::BackgroundCount) == 1);
}

TEST_CASE("whichever allocation fails, a new page and its name are there or not at all")
{
    OpenBook book;
    book.addPages(255);
    // Fails an allocation one step later in each round, until the call gets through. The 256 pages
    // fill a chunk, so the new page needs another chunk as well as a background.
    for (int failing = 1;; failing++) {
        CAPTURE(failing);
        TestFailAllocation(failing);
        const auto page = sendMessage(book.op(), StoreMessage::NewPage, 0, 10);
        // Switched off before the checks, which may allocate themselves.
        TestFailAllocation(0);
        REQUIRE(book.get(Property::PageCount) == 256 + bool(page));
        REQUIRE(book.get(Property::BackgroundCount) == 1 + bool(page));
        REQUIRE(must(countObjectsOfClass(book.op(), ObjectClass::Background)) == 1 + bool(page));
        REQUIRE(checkBook(book.file()) == "");
        if (page)
            break;
    }
    book.rename(10, "old");
    for (int failing = 1;; failing++) {
        TestFailAllocation(failing);
        const bool renamed = bool(setProperty(book.file(), book.page(10), Property::Name, "new"));
        TestFailAllocation(0);
        REQUIRE(bool(sendMessage(book.op(), StoreMessage::FindPage, PageBy::Name, "new")) == renamed);
        REQUIRE(bool(sendMessage(book.op(), StoreMessage::FindPage, PageBy::Name, "old")) != renamed);
        if (renamed)
            break;
    }
}

TEST_CASE("clients hear of changes to the list, and references follow their pages")
{
    OpenBook book;
    book.addPages(3);
    const Reference last = must(askReference(CdbCreatePageRef, *book.reference(), PageBy::Last, 0));
    const uint16_t positions[] = {1, 3}, order[] = {1, 0};
    const PageOrder swap{positions, order};
    PagePlace place;
    // The reference is to page 3, at first at position 3. The list goes from 0 1 2 3 to 0 1 2 4 3,
    // then 0 2 4 3 1, 0 3 4 2 1 and 0 3 4 1, which puts page 3 at 4, 3, 1 and 1. A move tells the
    // old position in the low word and the new one in the high word; 99 was cut to 4.
    const struct {
        StoreMessage message;
        Argument first, second;
        ARG told;
        PageListChange change;
        ARG lastIsAt;
    } steps[] = {
        {StoreMessage::NewPage, 0, 3, 3, PageListChange::Inserted, 4},
        {StoreMessage::MovePage, 1, 99, 4 << 16 | 1, PageListChange::Moved, 3},
        {StoreMessage::ReorderPages, 0, &swap, 4 << 16, PageListChange::Reordered, 1},
        {StoreMessage::DeletePage, 2, &place, 3, PageListChange::Deleted, 1},
    };
    for (const auto& step : steps) {
        CAPTURE(int(step.message));
        book.forgetNotices();
        book.send(step.message, step.first, step.second);
        CHECK(book.heard(Notice::PageListChanged) == std::vector{std::pair(step.told, ARG(step.change))});
        CHECK(book.heard(Notice::ViewChanged).size() == 1);
        CHECK(must(sendMessage(0, *last, StoreMessage::PageNumber)) == step.lastIsAt);
    }
}

TEST_CASE("names match in any case of their letters, and by their first 32 characters")
{
    const std::string longName(32, 'x');
    // "ab" and "ba" have the same hash, since it is a sum of squares, so the names themselves must
    // be compared too. The second long pair differs in the last of its 32 characters.
    const struct {
        std::string given, sought;
        bool isFound;
    } cases[] = {
        // clang-format off
        {"Contents", "cONTENTS", true},         {"Contents", "Contents ", false},
        {"Contents", "Content", false},         {"ab", "ba", false},
        {longName + "a", longName + "b", true}, {longName, longName.substr(1) + "y", false},
        {"\xC4pfel", "\xC4PFEL", true},         {"\xC4pfel", "\xE4pfel", true},
        // clang-format on
    };
    OpenBook book;
    for (const auto& c : cases) {
        CAPTURE(c.sought);
        book.rename(0, c.given.c_str());
        CHECK(bool(sendMessage(book.op(), StoreMessage::FindPage, PageBy::Name, c.sought.c_str())) == c.isFound);
        CHECK(checkBook(book.file()) == "");
    }
    // Books hold it.
    CHECK(NameHash("Az\xE4") == 97 * 97 + 122 * 122 + 28 * 28);
}

TEST_CASE("the last name of a bucket takes its segment along")
{
    OpenBook book;
    const auto segments = [&] {
        TestWalker walker(book.file());
        walker.collect();
        return walker.segments.size();
    };
    const size_t before = segments();
    book.rename(0, "a");
    book.rename(0, "b");
    // Just the segment for "b" is there; had that of "a" stayed, there would be two more than
    // before.
    CHECK(segments() == before + 1);
    book.rename(0, "");
    CHECK(segments() == before);
}

TEST_CASE("a book tells its layers and viewers with their names, until it is told to stop")
{
    struct Listing : BookEnumeration {
        std::string text;
        int wanted = 99;
    };
    const BookEnumCallback note = [](BookEnumeration* record, uint32_t id) {
        auto& listing = *static_cast<Listing*>(record);
        listing.text += std::to_string(record->kind) + ":" + std::to_string(id) + record->name + " ";
        // Zero ends the listing: with wanted at 2 the second entry is still noted, then 0 is
        // returned.
        return int(--listing.wanted > 0);
    };
    OpenBook book;
    // Page 1 goes to the front on background 1, and the page added next, number 2, joins that
    // background at the end. The list is 1, 0, 2 with backgrounds 1, 0, 1.
    book.send(StoreMessage::NewPage, 0, 0);
    book.addPages(1);
    book.rename(1, "middle");
    must(setProperty(book.file(), book.background(), Property::Name, "plain"));
    book.send(StoreMessage::NewViewer, ObjectClass::Viewer);
    const struct {
        StoreMessage message;
        int wanted;
        std::string_view text;
    } cases[] = {
        // clang-format off
        {StoreMessage::EnumPages, 9, "5:1 5:0middle 5:2 "},    {StoreMessage::EnumPages, 2, "5:1 5:0middle "},
        {StoreMessage::EnumPagesOfBackground, 9, "5:1 5:2 "}, {StoreMessage::EnumBackgrounds, 9, "4:0 4:1plain "},
        {StoreMessage::EnumViewers, 9, "38:0 38:1 "},         {StoreMessage::EnumViewers, 1, "38:0 "},
        // clang-format on
    };
    for (const auto& c : cases) {
        char name[33];
        Listing listing{{.wantsName = true, .name = name, .nameSize = sizeof name, .background = 1}, "", c.wanted};
        book.send(c.message, note, static_cast<BookEnumeration*>(&listing));
        CHECK(listing.text == c.text);
    }
    CHECK(book.send(StoreMessage::FindPage, PageBy::BackgroundName, "PLAIN") == book.page(0));
    CHECK(book.text(Property::Pages) == R"(Page id 1 of Book "",Page id 0 of Book "",Page id 2 of Book "")");
    CHECK(book.text(Property::Backgrounds) == R"(Background id 0 of Book "",Background id 1 of Book "")");
}
