// A running store and real books, for the tests of all classes.
//
//     TestBook book;                          // new, with its one page shown
//     book.save();                            // a file from now on; references made before are dead
//     const Reference box = book.newObject(ObjectClass::Rectangle, {0, 0, 1500, 750});
//     book.set(*box, Property::Name, "box");
//     book.reopen();                          // saved, closed, opened; `box` is still good
//     CHECK(book.nameOf(*box) == "box");
//
// Its functions fail the test when the store fails. To see a status, call the store itself.
#pragma once

#include "base/authoring/creation.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/handlercache.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/tables/storemessage.h"
#include "net/service.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "tests/must.h"
#include "util/config.h"

#include <doctest/doctest.h>

#include <functional>
#include <string>
#include <vector>

inline std::string pathInHome(const std::string& name)
{
    return GetFullPathName("C:" + std::string(std::getenv("VELLUMIA_HOME")) + "\\" + name);
}

// The store and its file service work while any of these lives.
class TestStore {
public:
    TestStore()
    {
        if (users_++ != 0)
            return;
        STATUS status = 0;
        InitConfig(&status, 0, pathInHome("").c_str(), 0, nullptr, nullptr);
        REQUIRE(StartVlkNet3Thread() == 1);
        must(ask(CdbInit));
    }
    ~TestStore()
    {
        if (--users_ != 0)
            return;
        HCachePurge();
        (void)ask(CdbClearBookRefs, [](const char*, SaveKind, const char*) { return 0; });
        StopVlkNet3Thread();
        ShutdownConfig();
    }
    TestStore(const TestStore&) = delete;
    TestStore& operator=(const TestStore&) = delete;

private:
    static inline int users_ = 0;
};

// An instance with a book. It has no window: it answers every notice with 1, or as `client` says.
class TestBook {
public:
    static constexpr int16_t pageWidth = 9000, pageHeight = 6000;

    // A new book.
    TestBook()
    {
        const BookDefaults defaults{.width = pageWidth, .height = pageHeight, .font = plainFont()};
        must(ask(CdbFileNew, instance, &defaults, 0));
        show(0);
    }
    // One that was saved, at its first page.
    explicit TestBook(std::string bookPath) : path(std::move(bookPath)) { open(); }
    ~TestBook()
    {
        client = nullptr;
        if (THREADREC* const own = findThread(instance))
            own->editing = false;
        (void)ask(CdbViewNone, instance);
        (void)ask(CdbFileClose, instance, 1);
        (void)ask(CdbDestroyInstance, instance);
        std::erase(all_, this);
    }

    // Files

    // A new book becomes a file in the home folder, and is opened from there.
    void save()
    {
        if (!path.empty())
            return must(ask(CdbFileSave, instance, 0, SaveOptions()));
        static int count;
        path = pathInHome("book" + std::to_string(++count) + ".vlk");
        must(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = path.c_str(), .overwrite = true}));
        revert();
    }
    // Without saving.
    void close()
    {
        (void)ask(CdbViewNone, instance);
        must(ask(CdbFileClose, instance, 1));
    }
    void open()
    {
        must(ask(CdbFileOpen, instance, path.c_str()));
        show(0);
    }
    void revert()
    {
        close();
        open();
    }
    void reopen()
    {
        save();
        revert();
    }

    // References

    Reference book() const { return must(askReference(CdbCreateBookRef, instance, nullptr)); }
    Reference page(int index) const { return must(askReference(CdbCreatePageRef, *book(), PageBy::Index, index)); }
    Reference shownPage() const { return Reference(LayerNewRefVALUE(thread().page)); }
    Reference background() const { return Reference(LayerNewRefVALUE(thread().background)); }
    // Of the page that is shown, or of the background when that is shown alone.
    Reference object(ObjectClass objectClass, uint32_t id) const
    {
        const Reference layer(LayerNewRefVALUE(thread().layer()));
        return must(askReference(CdbCreateGraphicRef, *layer, objectClass, ObjectBy::Id, id));
    }

    ARG get(VALUE object, Property property, Argument first = {}, Argument second = {}) const
    {
        return must(getProperty(instance, object, property, first, second));
    }
    ARG set(VALUE object, Property property, Argument first = {}, Argument second = {}) const
    {
        return must(setProperty(instance, object, property, first, second));
    }
    ARG send(VALUE object, StoreMessage message, Argument first = {}, Argument second = {}) const
    {
        return must(sendMessage(instance, object, message, first, second));
    }
    std::string nameOf(VALUE object) const
    {
        char name[64] = "";
        get(object, Property::Name, name, sizeof name);
        return name;
    }

    // Changes

    void show(int index) const { must(ask(CdbViewPage, instance, PageBy::Index, index)); }
    int pageCount() const { return int(get(*book(), Property::PageCount)); }
    // At the end of the book, on the background that is shown or on a new one.
    Reference addPage(bool newBackground = false) const
    {
        send(*book(), StoreMessage::NewPage, newBackground ? 0 : thread().background->handle, pageCount());
        return page(pageCount() - 1);
    }
    // On the layer that is shown; the bounds are page units.
    Reference newObject(ObjectClass objectClass, RECT bounds, const OBJATTRS& attributes = plainAttributes()) const
    {
        const POINT corners[] = {{bounds.left, bounds.top}, {bounds.right, bounds.bottom}};
        return object(objectClass, must(ask(CdbNewObject, instance, objectClass, 2, corners, &attributes, 0)));
    }
    static OBJATTRS plainAttributes() { return {.font = plainFont(), .caption = {}, .text = {}}; }
    static FDESC plainFont() { return {.faceName = "Sans", .size = -200}; }

    // For tests that work on records: makes the instance current.
    const StoreContext& enter() const
    {
        must(enterContext(instance));
        return storeContext;
    }
    THREADREC& thread() const { return *findThread(instance); }
    ObjFile file() const { return thread().book->file; }

    TestStore store;
    std::function<ARG(Notice notice, ARG first, ARG second)> client;
    std::vector<Notice> notices;
    const CDBID instance = connect();
    std::string path;  // empty until it is saved

private:
    // A notice names the window of its instance, so each is given a number that no window has.
    CDBID connect()
    {
        const CDBID made = must(ask(CdbCreateInstance, receive, 1, 2));
        must(ask(CdbRegisterInstWindow, made, noWindow + made, noValue));
        all_.push_back(this);
        return made;
    }

    static ARG receive(Notice notice, ARG first, const NoticeBlock* block)
    {
        for (TestBook* const book : all_)
            if (findInstance(book->instance) && findInstance(book->instance)->window == block->window) {
                book->notices.push_back(notice);
                return book->client ? book->client(notice, first, block->second) : 1;
            }
        return 1;
    }

    static constexpr HWND noWindow = 0x10000;
    static inline std::vector<TestBook*> all_;
};
