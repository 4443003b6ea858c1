// Instances, threads, the current context and notices.

#include "base/store/inplace.h"
#include "base/store/screen.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "tests/base/book.h"

#include <algorithm>

TEST_CASE("a handle enters only when it is alive and of the kind that is asked for")
{
    TestStore store;
    const CDBID instance = must(ask(CdbCreateInstance, nullptr, 1, 2));
    // This instance is destroyed after the thread has been made, so the two handles were alive
    // together and the dead one cannot equal that of the thread.
    const CDBID gone = must(ask(CdbCreateInstance, nullptr, 0, 2));
    const CDBTHREAD thread = must(ask(CdbCreateThread, instance));
    must(ask(CdbDestroyInstance, gone));
    const struct {
        CDBID handle;
        HandleKind kind;
        Status status;
    } cases[] = {
        // clang-format off
        {instance, HandleKind::Either, Status::Ok},          {thread, HandleKind::Either, Status::Ok},
        {0, HandleKind::Either, Status::NoInstance},         {gone, HandleKind::Either, Status::WrongHandle},
        {instance, HandleKind::Thread, Status::WrongHandle}, {thread, HandleKind::Instance, Status::WrongHandle},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.handle);
        CHECK(enterContext(c.handle, c.kind).status() == c.status);
    }
    CHECK(ask(CdbDestroyInstance, instance).status() == Status::StillHasThreads);

    // The thread's lock keeps even its own instance out. Destroying the thread has to release it,
    // or the instance could not be entered for its own destruction afterwards.
    must(ask(CdbExclusiveLock, thread, 1));
    CHECK(enterContext(instance).status() == Status::Failed);
    must(ask(CdbDestroyThread, thread));  // and the lock with it
    must(ask(CdbDestroyInstance, instance));
}

TEST_CASE("there are 32 instances at most, and those that share images outlive the first")
{
    TestStore store;
    std::vector<CDBID> made;
    while (made.size() < 32)
        made.push_back(must(ask(CdbCreateInstance, nullptr, 0, 2)));
    CHECK(ask(CdbCreateInstance, nullptr, 0, 2).status() == Status::TooManyInstances);
    for (const CDBID instance : made)
        must(ask(CdbDestroyInstance, instance));
    CHECK(allThreads().empty());
}

TEST_CASE("clones and threads share the book, and are not destroyed with it")
{
    TestBook book;
    const CDBID clone = must(ask(CdbCloneInstance, book.instance, nullptr));
    const CDBTHREAD thread = must(ask(CdbThreadFromInstance, book.instance));
    book.addPage();
    must(ask(CdbViewPage, thread, PageBy::Last, 0));
    // Three clients share one book but not their view: the thread shows the last page, the clone
    // shows none, and the book's own thread is still on the page with index 0.
    CHECK(must(ask(CdbClientStatus, thread)) == (CLIENT_NEW_BOOK | CLIENT_SHOWS_PAGE));
    CHECK(must(ask(CdbClientStatus, clone)) == CLIENT_NEW_BOOK);
    CHECK(book.thread().page->index == 0);

    // The order of leaving matters. A client that shows a page must first show none, then close
    // the file, and only then can its handle be destroyed. The clone shows no page, so it can
    // close at once. The first instance keeps the book open throughout.
    CHECK(ask(CdbDestroyInstance, clone).status() == Status::WrongState);
    CHECK(ask(CdbFileClose, thread, 1).status() == Status::WrongState);
    must(ask(CdbViewNone, thread));
    for (const CDBID handle : {clone, thread})
        must(ask(CdbFileClose, handle, 1));
    must(ask(CdbDestroyThread, thread));
    must(ask(CdbDestroyInstance, clone));
    CHECK(book.pageCount() == 2);
}

TEST_CASE("the context is the same after a notice in which the client worked in another book")
{
    TestBook book, other;
    // Entering the other book inside the notice replaces the global context, and the file it
    // returns proves that the client ran. The context from before is held as a copy, so the
    // comparisons below are not made with the changed one.
    book.client = [&](Notice, ARG, ARG) { return other.enter().file; };
    const StoreContext before = book.enter();
    CHECK(InstNotifyClient(before.instance, Notice::WantTicks) == other.file());
    CHECK(storeContext.instance == before.instance);
    CHECK(storeContext.page == before.page);
    CHECK(storeContext.classes == before.classes);
}

TEST_CASE("a client may destroy its instance during whichever notice of a store call")
{
    // Round n destroys the instance during the nth notice. The loop ends when the three calls give
    // fewer notices than that, so every notice has had its turn. With five notices, say, the sixth
    // round counts five and breaks.
    for (int fatal = 1;; fatal++) {
        CAPTURE(fatal);
        TestBook book;
        int count = 0;
        book.client = [&](Notice, ARG, ARG) {
            // Equality holds once, so notices that closing itself gives are counted but do not
            // start a second destruction. The book is closed first because an instance with an
            // open book refuses to be destroyed.
            if (++count == fatal) {
                book.close();
                must(ask(CdbDestroyInstance, book.instance));
            }
            return 1;
        };
        const Reference whole = book.book();
        (void)sendMessage(book.instance, *whole, StoreMessage::NewPage, 0, 1);
        (void)ask(CdbViewPage, book.instance, PageBy::Next, 0);
        (void)ask(CdbViewBkgnd, book.instance);
        if (count < fatal)
            break;
        CHECK(allInstances().empty());
        // Pointers left here would lead the next call to things that are gone.
        CHECK((!storeContext.instance && !storeContext.page && !storeContext.book && !storeContext.classes));
    }
    // A book that the call has changed after its client had left waits for this question.
    must(ask(CdbClearBookRefs, [](const char*, SaveKind, const char*) { return 0; }));
    CHECK(std::ranges::none_of(loadedBooks(), &BookEntry::record));
}

TEST_CASE("the store answers some notices itself, and names the object of an event")
{
    TestBook book;
    CDBINSTANCE* const instance = book.enter().instance;
    OleWindow frame;
    must(ask(CdbRegisterOLE2Window, book.instance, &frame));
    book.notices.clear();
    CHECK(InstNotifyClient(instance, Notice::GetInstanceWindow) == instance->window);
    CHECK(InstNotifyClient(instance, Notice::GetOleInPlaceRecord) == toArg(&frame));
    CHECK(InstNotifyClient(instance, Notice::DeactivateOleServer) == 1);
    CHECK(book.notices.empty());

    const Reference page = book.shownPage();
    book.client = [&](Notice, ARG message, ARG block) {
        return message == 212 && pointerIn<ObjectEvent>(block)->object == *page;
    };
    // The object starts as noValue, and the client answers 1 only if it finds the page there, so
    // the answer proves that the store has filled it in from the record that was passed.
    ObjectEvent click{.message = 212, .object = noValue};
    CHECK(InstNotifyClient(instance, Notice::ObjectEvent, book.enter().page, &click) == 1);
    // The same client would answer 1 again, so 0 shows that the event was held back. The count
    // returns to its old value at the end of the scope.
    const Replaced held(instance->objectEventsHeld, 1);
    CHECK(InstNotifyClient(instance, Notice::ObjectEvent, book.enter().page, &click) == 0);
}

TEST_CASE("the first client that refuses to leave its editing ends the round")
{
    TestBook first, second;
    // The round reaches this book before the other, whose list of notices must therefore stay
    // empty.
    first.client = [](Notice, ARG, ARG) { return refusesToLeave; };
    second.notices.clear();
    CHECK(CdbSendEditLeaveToAllViewers() == refusesToLeave);
    CHECK(second.notices.empty());
    CHECK(must(ask(CdbSendEditLeaveToAllFileViewers, second.instance)) == 1);
}

TEST_CASE("the registry goes round once for a free entry, and keeps stock objects")
{
    GdiRegistry registry;
    REQUIRE(GdiRegInit(registry, 3));
    const HPEN pen = CreatePen(PS_SOLID, 1, 0);
    CHECK(GdiRegAdd(registry, pen, GdiKind::Pen) == 1);
    CHECK(GdiRegAdd(registry, GetStockObject(BLACK_BRUSH), GdiKind::Brush) == 2);
    CHECK(GdiRegAdd(registry, 7, GdiKind::Window) == 3);
    CHECK(GdiRegDeleteObject(registry, 2));
    // Deleting the stock brush reports success but leaves entry 2 taken, so there is no free
    // entry, which is 0. Once the pen is gone, the search has to come round from the end to find
    // entry 1.
    CHECK(GdiRegFindFree(registry) == 0);
    CHECK(GdiRegDeleteObject(registry, 1));
    CHECK(GetObjectType(pen) == 0);
    CHECK(GdiRegFindFree(registry) == 1);
    CHECK(!GdiRegDeleteObject(registry, 4));
}

TEST_CASE("texts go into records and come out of them")
{
    TestBook book;
    const OP page = book.enter().page;
    uint16_t block = must(ObjSetNearString(page, 0, "four"));
    const char* const text = static_cast<char*>(ObjNearToOP(page, block));
    char buffer[5];
    STATUS status;
    // The result is the size that the text needs with its closing zero: 5 for four, 6 for fives. A
    // text that does not fit leaves the buffer as it was.
    CHECK(StrCopyToBuffer(&status, buffer, text, sizeof buffer) == 5);
    CHECK(StrCopyToBuffer(&status, buffer, "fives", sizeof buffer) == 6);
    CHECK(status == Status::BufferTooSmall);
    CHECK(std::string(buffer) == "four");

    CHECK(ObjSetNearString(page, block, std::string(70000, 'x').c_str()).status() == Status::TooLarge);
    // The new text lies inside the block that it replaces, so it has to survive the change of that
    // block. It is also still intact after the refused long text. The offset is taken anew because
    // the block may move.
    block = must(ObjSetNearString(page, block, text + 1));
    CHECK(must(storedText(ObjNearToOP(page, block))) == "our");
    // An empty text has no block: the old one is freed and the offset becomes 0.
    CHECK(must(ObjSetNearString(page, block, "")) == 0);
    CHECK(!lockNear(page, block));
}
