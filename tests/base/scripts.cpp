#include "scripts.h"

#include "base/books/widgetlists.h"
#include "base/model/graphic.h"
#include "base/model/layer.h"
#include "base/model/selection.h"
#include "base/store/trust.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/pathnames.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "walker.h"

namespace {

const std::string ping = "to handle mouseEnter; get \"some text\"; end";
constexpr RECT anywhere{0, 0, 1500, 750};

uint8_t* compiledBlockOf(VALUE object)
{
    const OP record = CdbObjectOfVALUE(object);
    return static_cast<uint8_t*>(ObjNearToOP(record, scriptedOf(record).script)) + sizeof(uint16_t);
}

}

TEST_CASE("a message is answered by the nearest level that has a handler, whatever was answered before")
{
    TestBook book, systemBook;
    const Reference button = book.newObject(ObjectClass::Button, anywhere),
                    other = book.newObject(ObjectClass::Ellipse, anywhere);
    must(ask(CdbSendSelect, book.instance, SelectCommand::SelectAll, 0, 0));
    must(ask(CdbSendSelect, book.instance, SelectCommand::Group, 0, 0));
    const Reference levels[] = {button,           must(askReference(CdbParentVALUE, *button)),
                                book.shownPage(), book.background(),
                                book.book(),      systemBook.book()};
    REQUIRE(classOfReference(*levels[1]) == ObjectClass::Group);
    const VALUE systemBooks[] = {*levels[5]};
    for (const Reference& level : levels)
        setScript(book, *level, ping);

    for (const Reference& level : levels) {
        CAPTURE(&level - levels);
        for (int twice = 0; twice < 2; twice++) {
            const Search search(*button, "MOUSEENTER", SearchUpward, systemBooks);
            CHECK(search.handlerOwner == *level);
            CHECK((search.handlerKind == HandlerInSystemBook) == (&level == &levels[5]));
            CHECK(Search(*button, "mouseEnter", SearchReported).found == (&level == levels));
            CHECK(Search(*level, "mouseEnter", SearchWithoutCache).code == search.code);
        }
        setScript(book, *level, "");
    }
    CHECK(!Search(*button, "mouseEnter", SearchUpward, systemBooks).found);
    setScript(book, *levels[3], ping);
    CHECK(Search(*button, "mouseEnter", SearchUpward, systemBooks).handlerOwner == *levels[3]);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("more messages than the cache holds are all answered rightly")
{
    TestBook book;
    std::vector<Reference> buttons;
    for (int n = 0; n < 130; n++) {
        buttons.push_back(book.newObject(ObjectClass::Rectangle, anywhere));
        if (n % 2)
            setScript(book, *buttons.back(), ping);
    }
    for (size_t n = 0; n < 1000; n++) {
        const size_t which = n * 7 % buttons.size();
        CHECK(Search(*buttons[which], "mouseEnter").handlerOwner == (which % 2 ? *buttons[which] : noValue));
    }
}

TEST_CASE("a script is kept over a save, and still answers when its source is dropped")
{
    TestBook book;
    book.save();
    const Reference button = book.newObject(ObjectClass::Button, anywhere);
    const Script script(*button, ping);
    book.set(*button, Property::Script, &script);
    book.reopen();

    SCRIPTDATA read;
    book.get(*button, Property::Script, &read);
    CHECK(std::ranges::equal(LockedGlobal(read.source).bytes(),
                             LockedGlobal(script.source).bytes().first(script.sourceSize)));
    const OP record = CdbObjectOfVALUE(*button);
    CHECK(must(CdbGetObjScriptSize(record, ScriptPlace{scriptedOf(record).script}))
          == read.compiledSize + read.sourceSize + 4);
    freeScriptData(&read);

    book.send(*button, StoreMessage::DropScriptSource);
    book.reopen();
    book.get(*button, Property::Script, &read);
    CHECK((read.compiledSize == script.compiledSize && read.source == 0));
    freeScriptData(&read);
    CHECK(Search(*button, "mouseEnter").found);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("of a book that isn't trusted the text of a script runs, whatever code lies beside it")
{
    TestBook book;
    book.save();  // its scripts are known by its name
    const Reference button = book.newObject(ObjectClass::Button, anywhere);
    Script script(*button, ping), other(*button, "to handle other; end");
    std::swap(script.source, other.source);
    std::swap(script.sourceSize, other.sourceSize);
    book.set(*button, Property::Script, &script);
    const auto answers = [&](const char* message) { return Search(*button, message, SearchWithoutCache).found; };
    CHECK((answers("mouseEnter") && !answers("other")));

    const Replaced trust(
        bookTrust.allowsLibraries, +[] { return false; });
    const Replaced compile(
        bookTrust.compile, +[](VALUE object, const void* text) -> Result<HGLOBAL> {
            ExpandedText expanded;
            REQUIRE(CompilerExpandText(&expanded, text));
            const GlobalBlock source(expanded.text);
            Script script(object, reinterpret_cast<const char*>(source.bytes().data()));
            return std::exchange(script.compiled, 0);
        });
    CHECK((!answers("mouseEnter") && answers("other")));

    const auto search = [&] { return Search(*button, "other", SearchWithoutCache); };
    const uint16_t offsets[] = {2};
    ENVPACKET packet;
    const std::string folder = BookFindByNumber(book.file())->folder = "http://museum.org/";
    HCachePurge();
    CHECK(folderOfCode(search().code) == folder);
    REQUIRE(CDBsetHandlerBreaks(*button, search().sourceOffset, 1, offsets, &packet));
    CHECK(folderOfCode(search().code) == folder);
    book.send(*button, StoreMessage::DropScriptSource);
    CHECK((!answers("mouseEnter") && !answers("other")));
}

TEST_CASE("a script for which its page has no room lies in two resources, until it is replaced")
{
    TestBook book;
    book.save();
    const Reference button = book.newObject(ObjectClass::Button, anywhere);
    const OP record = CdbObjectOfVALUE(*button);
    std::vector<uint16_t> filling;
    while (const auto block = ask(ObjNewNear, record, uint16_t(ObjectClass::MemoryBlock), 40u))
        filling.push_back(*block);
    setScript(book, *button, ping);
    for (const uint16_t block : filling)
        must(ask(ObjFreeNear, record, block));
    book.reopen();
    const ARG id = scriptedOf(CdbObjectOfVALUE(*button)).script - 1;
    const auto hasResource = [&] {
        RESREF found;
        return bool(ResMgrLookup(book.thread().book->number, &found, ResourceType::Script, ResourceBy::Id, id));
    };
    CHECK(hasResource());

    book.send(*button, StoreMessage::DropScriptSource);
    book.reopen();
    SCRIPTDATA read;
    book.get(*button, Property::Script, &read);
    CHECK((read.storage == ScriptStorage::Records && read.source == 0));
    freeScriptData(&read);
    CHECK(Search(*button, "mouseEnter").found);

    setScript(book, *button, ping);
    CHECK(!hasResource());
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("whichever byte of a script is damaged, it answers sound code, or the one above it does")
{
    TestBook book;
    const Reference button = book.newObject(ObjectClass::Button, anywhere);
    const Script script(*button, "to handle other; end; " + ping);
    book.set(*button, Property::Script, &script);
    setScript(book, *book.shownPage(), ping);
    uint8_t* const block = compiledBlockOf(*button);

    const struct {
        int versions;
        Status status;
    } others[] = {{-1, Status::ScriptTooOld}, {1, Status::Ok}};
    for (const auto& other : others) {
        const Replaced version(block[0], uint8_t(block[0] + other.versions));
        HCachePurge();
        const Search search(*button, "mouseEnter");
        CHECK(search.status == other.status);
        if (search.status == Status::ScriptTooOld)
            CHECK((*Reference(search.handlerOwner) == *button && search.ownScript && search.oldVersion == 567));
    }

    int passedOver = 0;
    for (int at = -2; at < script.compiledSize + 2; at++)
        for (const int change : {0x01, 0x10, 0xFF}) {
            const Replaced damaged(block[at], uint8_t(block[at] ^ change));
            HCachePurge();
            const Search search(*button, "mouseEnter");
            (void)CdbRebuildWidgetLists(principalOf(block));
            if (search.status == Status::ScriptTooOld) {
                CdbDerefVALUE(search.handlerOwner);
                continue;
            }
            REQUIRE(search.found);
            passedOver += search.handlerOwner != *button;
            CHECK(pcode::checkCode({static_cast<uint8_t*>(PtrOf(search.code)), script.compiledSize}));
        }
    CHECK(passedOver > 30);
}

TEST_CASE("the code of a running handler stays, however often its script is replaced")
{
    TestBook book;
    const Reference page = book.shownPage();
    setScript(book, *page, ping);
    const Addr32 running = Search(*page, "mouseEnter").code;
    const std::string before(static_cast<const char*>(PtrOf(running)), 12);
    const BookClient client(book);
    HeapCreateFrame(client.heap, running, 0);

    // More than is kept of handlers that don't run.
    const Script script(*page, "to handle mouseEnter; get \"" + std::string(250, 'x') + "\" & sysError; end");
    const LockedGlobal block(script.compiled);
    std::byte* const literal = &*std::ranges::search_n(block.bytes(), 4, std::byte{'x'}).begin();
    for (uint32_t n = 1; n < 20000; n++) {
        storeNumber<uint32_t>(literal, n);
        book.set(*page, Property::Script, &script);
        REQUIRE(Search(*page, "mouseEnter").found);
    }
    CHECK(std::string(static_cast<const char*>(PtrOf(running)), 12) == before);
    setScript(book, *page, ping);
    CHECK(Search(*page, "mouseEnter").code == running);
}

TEST_CASE("the widget lists know who wants to hear of a message, while objects and scripts come and go")
{
    TestBook book;
    book.save();
    const Reference page = book.shownPage();
    std::vector<Reference> objects;
    for (int n = 0; n < 7; n++) {
        objects.push_back(book.newObject(ObjectClass::Rectangle, anywhere));
        setScript(book, *objects.back(),
                  (n < 5 ? "notifyBefore enterPage; end; " : "notifyAfter enterPage; end; ")
                      + ("notifyAfter own" + std::to_string(n) + "; end"));
    }
    CHECK(Search(*page, "enterPage").listeners() == "01234|56");
    CHECK(Search(*objects[0], "own6").listeners() == "|6");
    CHECK(Search(*page, "enterPage", SearchReported).listeners() == "");

    // A handler below the page keeps the message from them.
    setScript(book, *objects[1], "to handle enterPage; end");
    CHECK(Search(*objects[1], "enterPage").listeners() == "");
    setScript(book, *objects[6], "");
    book.reopen();
    CHECK(Search(*page, "enterPage").listeners() == "0234|5");

    BookClient client(book);
    const OP layer = CdbObjectOfVALUE(*page);
    CHECK(client.textOf(must(CdbWidgetListToStack(CdbObjectOfVALUE(*objects[5]), &client, MessageNotifyAfter)))
          == "own5,enterPage");
    must(CdbRebuildWidgetLists(layer));
    CHECK(Search(*page, "enterPage").listeners() == "0234|5");
    CHECK(checkBook(book.file()) == "");

    // As if an object had gone without a word.
    {
        const OP record = CdbObjectOfVALUE(*objects[2]);
        const Replaced id(scriptedOf(record).id, Stored<uint32_t>(99));
        must(CdbAddToWidgetLists(record));
    }
    CHECK(Search(*page, "enterPage").listeners() == "0234|5");
    CHECK(checkBook(book.file()).find("WidgetList") != std::string::npos);
    CHECK(checkBook(book.file(), WALK_MAY_REPAIR) == "");
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("handlers are listed by their categories, with the words in front that the caller gives")
{
    TestBook book;
    const Reference button = book.newObject(ObjectClass::Button, anywhere);
    setScript(book, *button, "to handle a; end; to get b; return 1; end; notifyAfter c; end");
    BookClient client(book);
    const HandlerSelection::Prefix prefixes[] = {{MessageGet, "get "}};
    const HandlerSelection selection{HandlerSelection::handleBit | MessageGet, prefixes};
    CHECK(
        client.textOf(valueIn(book.get(*button, Property::HandlerNames, static_cast<ENVPACKET*>(&client), &selection)))
        == "get b,a");
}

TEST_CASE("a handler with breakpoints runs as a copy, and its frames follow it there and back")
{
    TestBook book;
    const Reference one = book.newObject(ObjectClass::Button, anywhere),
                    twin = book.newObject(ObjectClass::Button, anywhere);
    setScript(book, *one, ping);
    setScript(book, *twin, ping);
    const Search plain(*one, "mouseEnter");
    const auto opcodeAt = [](Addr32 code) { return *static_cast<uint8_t*>(PtrOf(code + 2)); };
    const uint8_t opcode = opcodeAt(plain.code);
    ENVPACKET packet;
    packet.heap = HeapRegister([](uint32_t, ARG, ARG to) { return to + pcode::handlerHeaderBytes; });
    HeapCreateFrame(packet.heap, plain.code, 0);

    const uint16_t offsets[] = {2}, outside[] = {2000};
    CHECK(!CDBsetHandlerBreaks(*one, plain.sourceOffset, 1, outside, &packet));
    CHECK(!CDBsetHandlerBreaks(*one, 77, 1, offsets, &packet));
    REQUIRE(CDBsetHandlerBreaks(*one, plain.sourceOffset, 1, offsets, &packet));
    const Addr32 copy = Search(*one, "mouseEnter").code;
    CHECK(opcodeAt(copy) == pcode::OP_BREAKPOINT);
    CHECK(HeapGetHandler(packet.heap, 1) == copy);
    CHECK(Search(*twin, "mouseEnter").code == plain.code);
    CHECK(CDBgetBreakOpcode(*one, plain.sourceOffset, 2, &packet) == opcode);
    CHECK(CDBgetBreakOpcode(*one, 77, 2, &packet) == pcode::OP_BREAKPOINT);

    CHECK(!CDBbreakpointState(BreakpointMode::Lift));
    CHECK((opcodeAt(copy) == opcode && CDBgetHandlerBreakCount(*one, plain.sourceOffset, &packet) == 1));
    CHECK((CDBbreakpointState(BreakpointMode::Apply) && opcodeAt(copy) == pcode::OP_BREAKPOINT));

    setScript(book, *one, ping);
    CHECK(CDBgetHandlerBreakCount(*one, plain.sourceOffset, &packet) == 0);
    CHECK(HeapGetHandler(packet.heap, 1) == plain.code);
    HeapDeregister(packet.heap);
}

TEST_CASE("a shared script's signature changes with its notify handlers, and with nothing else")
{
    TestBook book;
    const auto dataOf = [&](const std::string& text) {
        const Script script(*book.book(), text);
        GlobalBlock data(GlobalAlloc(GHND, sizeof(SharedScriptHead) + script.compiledSize));
        reinterpret_cast<SharedScriptHead*>(data.bytes().data())->compiledSize = script.compiledSize;
        std::ranges::copy(LockedGlobal(script.compiled).bytes().first(script.compiledSize),
                          &data.bytes()[sizeof(SharedScriptHead)]);
        return data;
    };
    HGLOBAL list = 0;
    REQUIRE(must(CdbScriptHandlerSignature(dataOf("notifyBefore a; end; notifyAfter b; end").handle(), &list, true))
            == HandlerSignature::Made);
    const GlobalBlock owned(list);
    const auto compared = [&](const char* text) {
        return must(CdbScriptHandlerSignature(dataOf(text).handle(), &list, false));
    };
    CHECK(compared("notifyAfter B; beep 1; end; to handle c; end; notifyBefore a; end") == HandlerSignature::Same);
    CHECK(compared("notifyBefore a; end; notifyBefore b; end") == HandlerSignature::Different);
    CHECK(compared("notifyBefore a; end") == HandlerSignature::Different);
}

TEST_CASE("the first bytes of two texts are compared in any letter case")
{
    CHECK(ANSIlstrncmpi("ABCx", "abcy", 3) == 0);
    CHECK(ANSIlstrncmpi("a", "B", 3) > 0);
}
