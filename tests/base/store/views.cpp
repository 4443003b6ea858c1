// What instances show, and the entries of pages while the book changes under them.

#include "base/model/prepare.h"
#include "base/objfile/format.h"
#include "base/store/screen.h"
#include "base/tables/objectclass.h"
#include "tests/base/book.h"
#include "tests/base/walker.h"

#include <random>

namespace {

void deletePage(const TestBook& book, uint32_t id)
{
    // The message wants somewhere to put the page's place, which isn't needed here. The page is
    // named by its id, not its index.
    PagePlace place;
    book.send(*book.book(), StoreMessage::DeletePage, id, &place);
}

size_t toolsTaken()
{
    // The registry is shared by all books, so the tests compare with a count taken before and
    // don't expect fixed numbers.
    return size_t(
        std::ranges::count_if(gdiRegistry.entries, [](const auto& entry) { return entry.kind != GdiKind::Free; }));
}

}

TEST_CASE("navigation goes round, and passes over skipped pages where it is asked to")
{
    TestBook book;
    while (book.pageCount() < 5)
        book.addPage();
    // Leaves pages 1 and 3 as the unskipped ones. NextUnskipped from 3 thus passes over 4, goes
    // round to 0, passes over that too and ends at 1.
    for (const int skipped : {0, 2, 4})
        book.set(*book.page(skipped), Property::SkipNavigation, 1);
    book.set(*book.page(3), Property::Name, "fourth");
    using enum PageBy;
    const struct {
        int from;
        PageBy by;
        Argument key;
        int to;
    } cases[] = {
        // clang-format off
        {2, First, {}, 0},         {2, Last, {}, 4},          {4, Next, {}, 0},           {0, Previous, {}, 4},
        {1, Next, {}, 2},          {2, FirstUnskipped, {}, 1}, {2, LastUnskipped, {}, 3}, {3, NextUnskipped, {}, 1},
        {3, PreviousUnskipped, {}, 1}, {0, Id, 2, 2},         {0, Name, "FOURTH", 3},     {0, Hidden, {}, unknownIndex},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        book.show(c.from);
        must(ask(CdbViewPage, book.instance, c.by, c.key.word));
        CHECK(book.thread().page->index == c.to);
    }
    // Relies on Hidden being the last case: from no page at all, Next leads to the first.
    must(ask(CdbViewPage, book.instance, Next, 0));
    CHECK(book.thread().page->index == 0);
}

TEST_CASE("a view that can't be had leaves the old one")
{
    TestBook book, other;
    const Reference before = book.shownPage();
    // The new book has a single page, so index 1 is just past the end.
    CHECK(ask(CdbViewPage, book.instance, PageBy::Index, 1).status() == Status::NotFound);
    CHECK(ask(CdbViewPageVALUE, book.instance, *book.background(), Repaint::Yes).status() == Status::BadArgument);
    CHECK(ask(CdbViewPageVALUE, book.instance, *other.page(0), Repaint::Yes).status() == Status::BadArgument);
    CHECK(*book.shownPage() == *before);

    must(ask(CdbViewBkgnd, book.instance));
    // The call of enter must stand first, as it sets up the storeContext that is read after it.
    CHECK((book.enter().onBackground && storeContext.layer == book.thread().background));
    CHECK(ask(CdbViewBkgnd, book.instance).status() == Status::WrongState);
    must(ask(CdbEditBook, book.instance));
    CHECK(ask(CdbViewNone, book.instance).status() == Status::WrongState);
}

TEST_CASE("an instance whose page another deletes can go on, and its references know")
{
    TestBook first;
    // The page with id 1 has a background of its own, which goes when the page is deleted; the
    // last page doesn't use it.
    first.addPage(true);
    first.addPage();
    // The second instance opens the same book by its path, so there must be a file.
    first.save();
    TestBook second(first.path);
    second.show(1);
    const Reference doomed = second.shownPage(), background = second.background(), last = second.page(2);
    const Reference box = second.newObject(ObjectClass::Rectangle, {0, 0, 300, 300});

    // Deleted through the first instance while the second shows it. References to page, background
    // and box must then fail for reads and writes alike, while the last page moves from index 2 to
    // 1.
    deletePage(first, 1);
    for (const Reference& gone : {doomed, background, box}) {
        CHECK(getProperty(second.instance, *gone, Property::IdNumber).status() == Status::NotFound);
        CHECK(setProperty(second.instance, *gone, Property::Name, "x").status() == Status::NotFound);
    }
    CHECK(ask(CdbCreateBkgndRef, *doomed).status() == Status::NotFound);
    CHECK(second.send(*last, StoreMessage::PageNumber) == 1);
    second.show(1);
    CHECK(*second.shownPage() == *last);
    CHECK(checkBook(first.file()) == "");
}

TEST_CASE("pens and patterns are taken for display only, and given back")
{
    TestBook book;
    book.addPage();
    book.save();
    // Counted before the ellipse exists. Its colour and pattern are new, so showing it takes
    // exactly two more.
    const size_t before = toolsTaken();
    OBJATTRS looks = TestBook::plainAttributes();
    looks.strokeColor = RGB(1, 2, 3);
    looks.pattern = 7;
    book.newObject(ObjectClass::Ellipse, {0, 0, 300, 300}, looks);
    book.reopen();  // with the indexes that it had then
    CHECK(toolsTaken() == before + 2);
    // A refresh must not take the same tools a second time.
    ViewRefreshAll(book.thread().book);
    CHECK(toolsTaken() == before + 2);

    book.show(1);
    // Counting the objects needs the page's contents but doesn't show them, so no pen or pattern
    // is taken, and the book doesn't count as changed.
    CHECK(book.get(*book.page(0), Property::ObjectCount) == 1);
    CHECK(toolsTaken() == before);
    CHECK(!book.get(*book.book(), Property::IsChanged));
}

TEST_CASE("a page with a damaged object is not shown, and takes nothing")
{
    TestBook book;
    book.addPage();
    book.save();
    const size_t before = toolsTaken();
    // A colour of its own, so that showing a box would take a new pen.
    OBJATTRS looks = TestBook::plainAttributes();
    looks.strokeColor = RGB(1, 2, 3);
    OH boxes[3];
    for (OH& box : boxes)
        box = handleOfRecord(CdbObjectOfVALUE(*book.newObject(ObjectClass::Rectangle, {0, 0, 300, 300}, looks)));
    book.save();
    book.close();
    const ObjFile file = must(ask(ObjFileOpen, currentBookType, book.path.c_str(), nullptr));
    // The middle box gets a class that doesn't belong on a page. The first one is sound, so a pen
    // may already be taken when the damage is met, and must be given back.
    ObjSetNearTag(must(lockRecord(file, boxes[1])).op(), uint16_t(ObjectClass::Stage));
    must(ask(ObjFileClose, file, 0));

    must(ask(CdbFileOpen, book.instance, book.path.c_str()));
    book.show(1);
    CHECK(ask(CdbViewPage, book.instance, PageBy::First, 0).status() == Status::Damaged);
    // The failed view must leave the page shown before it.
    CHECK(book.thread().page->index == 1);
    CHECK(toolsTaken() == before);
}

TEST_CASE("references follow their pages and objects through random work, saves and reverts")
{
    struct Page {
        uint32_t id;
        std::vector<uint32_t> boxes = {};
    };
    struct Held {
        // Held without a box, the reference is to the page itself.
        Reference reference;
        uint32_t page;
        std::optional<uint32_t> box = {};
    };
    std::mt19937 random(7);
    TestBook book;
    book.save();
    std::vector<Page> pages{{0}}, saved = pages;
    std::vector<Held> held;
    // Gives the page's place in the model, or the end if the page, or the box asked for, is gone.
    const auto find = [&](const Held& one) {
        return std::ranges::find_if(pages, [&](const Page& page) {
            return page.id == one.page && (!one.box || std::ranges::count(page.boxes, *one.box));
        });
    };
    for (int step = 0; step < 400; step++) {
        const int at = int(random() % pages.size()), to = int(random() % pages.size());
        const uint32_t work = random() % 10;
        CAPTURE(step);
        CAPTURE(work);
        if (work < 2) {
            // Work 0 passes no background, work 1 that of the page shown, so some pages share one.
            book.send(*book.book(), StoreMessage::NewPage, work ? book.thread().background->handle : 0, at);
            // The store chooses the id, so the model reads it back.
            pages.insert(pages.begin() + at, {uint32_t(book.get(*book.page(at), Property::IdNumber))});
        } else if (work == 2 && pages.size() > 1) {
            deletePage(book, pages[at].id);
            pages.erase(pages.begin() + at);
            // The deleted page may have been the one shown.
            book.show(0);
        } else if (work == 3) {
            // The target index counts after the page has been taken out: with A B C, moving 0 to 2
            // gives B C A.
            book.send(*book.book(), StoreMessage::MovePage, at, to);
            const Page moved = pages[at];
            pages.erase(pages.begin() + at);
            pages.insert(pages.begin() + to, moved);
        } else if (work == 4) {
            book.show(at);
            const Reference box = book.newObject(ObjectClass::Rectangle, {0, 0, 300, 300});
            held.push_back({box, pages[at].id, pages[at].boxes.emplace_back(book.get(*box, Property::IdNumber))});
        } else if (work == 5) {
            held.push_back({book.page(at), pages[at].id});
        } else if (work == 6) {
            // Unloads pages, so that references have to find their objects again.
            LayerPurgeAll();
        } else if (work == 7) {
            book.save();
            saved = pages;
        } else if (work == 8) {
            // Pages and boxes made since the last save vanish, and deleted ones are back, in the
            // model as in the book.
            book.revert();
            pages = saved;
        } else if (!held.empty()) {
            // Also reached by work 2 when only one page is left, since that one isn't deleted.
            held.erase(held.begin() + random() % held.size());
        }
        // Not all of them each time: some must stay unloaded while the book changes.
        std::erase_if(held, [&](const Held& one) {
            // A reference whose target is gone is always checked, and dropped in the same step. It
            // is therefore never held until a later object might get the same id. Of the others,
            // about one in three is asked.
            const auto page = find(one);
            if (page != pages.end() && random() % 3)
                return false;
            ObjectFacts query;
            const Status status = one.box
                ? ask(CdbQueryVALUE, *one.reference, &query).status()
                : sendMessage(book.instance, *one.reference, StoreMessage::PageNumber).status();
            REQUIRE(int(status) == int(page == pages.end() ? Status::NotFound : Status::Ok));
            if (page == pages.end())
                return true;
            // The question to a page reference above gave only a status, so the place is asked for
            // here, for both kinds.
            must(ask(CdbQueryVALUE, *one.reference, &query));
            REQUIRE(query.layerIndex == page - pages.begin());
            return false;
        });
    }
    CHECK(book.pageCount() == int(pages.size()));
    CHECK(checkBook(book.file()) == "");
}
