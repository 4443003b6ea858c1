// A book whose records are asked directly, as its classes ask each other. It shows no page, so
// that any may be deleted.
#pragma once

#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "tests/base/book.h"
#include "tests/base/value/client.h"
#include "tests/base/walker.h"

#include "base/model/requests.h"
#include "base/model/viewer.h"

// The short methods pass their answers through must, so a test that expects a refusal calls
// sendMessage or setProperty with op() itself. The client's callback holds this object's address,
// so the object must stay where it was made.
class OpenBook {
public:
    OpenBook()
    {
        book_.client = [this](Notice notice, ARG first, ARG second) {
            heard_[notice].emplace_back(first, second);
            return 1;
        };
        values.packet.instance = instance();
        values.packet.currentBook = *reference_;
        must(ask(CdbViewNone, instance()));
    }

    // The packet holds what the reference gave, so both are renewed once the book is open again,
    // and the view is set to none as in the constructor.
    void saveAndReopen()
    {
        book_.reopen();
        must(ask(CdbViewNone, instance()));
        reference_ = book_.book();
        values.packet.currentBook = *reference_;
    }

    CDBID instance() const { return book_.instance; }
    ObjFile file() const { return book_.file(); }
    OP op() const { return book_.enter().book; }
    const Reference& reference() const { return reference_; }
    ENVPACKET* packet() { return &values.packet; }

    ARG send(StoreMessage message, Argument first = {}, Argument second = {})
    {
        return must(sendMessage(op(), message, first, second));
    }
    ARG get(Property property, Argument first = {}, Argument second = {})
    {
        return must(getProperty(op(), property, first, second));
    }
    void set(Property property, Argument first = {}, Argument second = {})
    {
        must(setProperty(op(), property, first, second));
    }
    // Of a property that is a script's value.
    std::string text(Property property, Argument second = {})
    {
        return values.text(valueIn(get(property, packet(), second)));
    }

    // Leaves the page's number, background and position in lastLookup as well, until the next
    // look-up.
    OH page(size_t position) { return OH(send(StoreMessage::FindPage, PageBy::Index, position)); }
    // That of the first page.
    OH background() { return OH(must(getProperty(file(), page(0), Property::BackgroundHandle))); }
    // At the end, on that background.
    void addPages(int count)
    {
        // The handle is taken once, before the loop, so all the new pages share the first page's
        // background.
        for (const OH under = background(); count > 0; count--)
            send(StoreMessage::NewPage, under, noPosition);
    }
    void rename(size_t position, const char* name) { must(setProperty(file(), page(position), Property::Name, name)); }
    std::vector<uint32_t> pageNumbers()
    {
        std::vector<uint32_t> numbers;
        // Asks for positions 0, 1, 2 and so on until one fails; with three pages the fourth
        // request ends the loop. The failure is expected, so must is not used.
        while (sendMessage(op(), StoreMessage::FindPage, PageBy::Index, numbers.size()))
            numbers.push_back(lastLookup.id);
        return numbers;
    }

    RecordLock viewer(uint32_t id)
    {
        const auto nearOffset = uint16_t(send(StoreMessage::FindMember, FindBy::Id, id));
        return must(lockNear(BookFindByNumber(file())->viewers, nearOffset));
    }
    RecordLock mainViewer() { return viewer(uint32_t(get(Property::MainViewerId))); }

    // The two arguments of each such notice.
    std::vector<std::pair<ARG, ARG>> heard(Notice notice) { return heard_[notice]; }
    void forgetNotices() { heard_.clear(); }

private:
    // Declared before the book, so it is destroyed after it and can still take a notice sent while
    // the book closes.
    std::map<Notice, std::vector<std::pair<ARG, ARG>>> heard_;
    TestBook book_;
    // Initialised from the book, so it has to stay below it.
    Reference reference_ = book_.book();

public:
    Client values;  // goes first: it may hold references
};
