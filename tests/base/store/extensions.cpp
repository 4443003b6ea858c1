// Libraries that bring classes into a book, and what they can call.

#include "tests/base/editing.h"

#include "base/model/builtins.h"
#include "base/store/classtable.h"
#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/value/simple.h"
#include "platform/control.h"
#include "platform/module.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tests/base/resources.h"
#include "tests/base/scripts.h"
#include "tests/base/witness.h"
#include "tests/plugins/meter/meter.h"

#include <link.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

namespace fs = std::filesystem;

// VELLUMIA_HOME has to be set before this is called, since a path can't be built from the null
// that getenv gives otherwise.
fs::path inHome(const std::string& name) { return fs::path(std::getenv("VELLUMIA_HOME")) / name; }

// Under a name that the program's folder doesn't have.
void install(const char* library, const std::string& name)
{
    // copy_file fails when its target is there already, so the copy of an earlier test has to go
    // first. Removing a file that doesn't exist is no error.
    fs::remove(inHome(name));
    // The library is looked for beside the running test program, so the current directory doesn't
    // matter.
    fs::copy_file(fs::read_symlink("/proc/self/exe").parent_path() / library, inHome(name));
}

void installMeter() { install("libmeter.so", "gauges.vlx"); }

// A book whose object 0 is a meter, a class that comes from gauges.vlx. While it lives it also
// answers the program's questions, and its destructor puts back the answers that were in force
// before.
struct MeterBook : EditedBook {
    MeterBook()
    {
        installMeter();
        save();
        must(HugeNewData(file(), 10));  // so that a compacting save gives other ids
        REQUIRE(must(link("gauges.vlx")) == Linked::Done);
        // The block of 1000 is held while the meter is drawn and freed afterwards, which leaves a
        // hole in front of the meter's record. A compacting save closes the hole, so the meter
        // gets a smaller offset there.
        const uint16_t gap = must(ask(ObjNewNear, layer(), 0, 1000));
        draw(ObjectClass(must(CdbClassNumberFromName(layer(), "meter"))));
        must(ask(ObjFreeNear, layer(), gap));
    }
    // TestAnswer hands back the answers that it replaces. Ours hold a pointer to this book, so
    // they have to be gone before it is.
    ~MeterBook() { TestAnswer(std::move(answersBefore_)); }

    Result<Linked> link(const char* file) const { return ClassTblLinkSource(enter().book, SourceDescription{file}); }
    // The path is changed before the copy is made, so that the revert goes on with the copy and
    // not with the file that the book came from.
    void goOnWithCompactCopy(const char* name)
    {
        path = pathInHome(name);
        must(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = path.c_str(), .overwrite = true, .compact = true}));
        revert();
    }

    // It stands before answersBefore_ because members are initialised in this order, and the
    // lambda there adds to it.
    int timesAskedForPlace = 0;

private:
    // The user doesn't know where a missing library lies, and presses Return at what comes next.
    TestAnswers answersBefore_ = TestAnswer([this](const TestQuestion& question) {
        // The question is known by its words alone. Were they changed in the program, it would get
        // its usual answer and the count would stay 0.
        const bool isForPlace = question.text.find("locate it") != question.text.npos;
        timesAskedForPlace += isForPlace;
        return isForPlace ? IDNO : question.usual;
    });
};

// Empty for a placeholder.
std::string dataOfMeter(const EditedBook& book)
{
    char label[meterTextSize] = "", scale[meterTextSize] = "";
    // Label and scale are properties of the library's class, so they can't be read while the
    // object is a placeholder.
    if (!getProperty(book.at(0), meterLabel, label) || !getProperty(book.at(0), meterScale, scale))
        return "";
    // The class's own data comes last. Unlike the two properties, it can be read for a placeholder
    // too.
    return std::string(label) + ", " + scale + ", "
        + static_cast<char*>(LinkGetClassData(book.at(0), classOf(book.at(0))));
}

// What dataOfMeter gives for a meter as it was drawn: label, scale and class data.
constexpr char meterData[] = "volts, 0 to 100, ohm";

}

TEST_CASE("an extension's objects keep their data through a compacting save and an import")
{
    MeterBook book;
    const uint16_t before = book.offset(0);
    book.goOnWithCompactCopy("meters.vlk");
    // This makes sure that the record has really moved. Otherwise the next check would say nothing
    // about references that have to follow it.
    CHECK(book.offset(0) < before);
    CHECK(dataOfMeter(book) == meterData);

    EditedBook other;
    const MergeRequest request{.path = book.path.c_str()};
    must(ask(CdbFileMerge, other.instance, &request));
    other.reopen();
    CHECK(dataOfMeter(other) == meterData);
    // One meter was drawn, so another number would mean that the import had lost a record or
    // doubled it.
    CHECK(other.recordsOf(classOf(other.at(0))) == 1);
    CHECK(other.findings() == "");
}

TEST_CASE("while a library is missing its objects are placeholders, and lose nothing")
{
    MeterBook book;
    book.save();
    book.close();
    // The module is called meter, whatever name its file has. It has to be unloaded by now, or the
    // subcases would change a file whose code is still in use.
    CHECK(GetModuleHandle("meter") == 0);
    // The whole test runs once for each subcase: first without a file, then with one that is there
    // but can't be loaded.
    SUBCASE("gone") { fs::remove(inHome("gauges.vlx")); }
    SUBCASE("made for another system") { std::ofstream(inHome("gauges.vlx")) << "MZ" << std::string(400, '?'); }
    book.open();
    CHECK(dataOfMeter(book) == "");
    // The class data is found even now, though dataOfMeter gives nothing because it stops at the
    // properties.
    CHECK(std::string(static_cast<char*>(LinkGetClassData(book.at(0), classOf(book.at(0))))) == "ohm");
    CHECK(book.findings() == "");
    // The book is changed, saved and compacted without its library. If the placeholder's data were
    // dropped or left behind on the way, the last check would show it.
    book.drawBoxes(1);
    book.addPage();
    book.show(1);
    book.save();
    book.goOnWithCompactCopy("without.vlk");

    installMeter();
    // The library is back under its old name, and the revert loads the compacted book anew, so the
    // class is linked again.
    book.revert();
    CHECK(dataOfMeter(book) == meterData);
}

TEST_CASE("a book that was made with a later version of a library opens with placeholders")
{
    MeterBook book;
    // One more than what the installed library gave, so that the library is now older than the
    // book demands.
    ++ClassEntryByName(book.enter().classes, "Meter")->classVersion;
    // The version was written straight into the record, so the record has to be touched for the
    // reopened book to have it.
    touchQuietly(book.enter().classes->record);
    book.reopen();
    CHECK(dataOfMeter(book) == "");
    CHECK(book.findings() == "");
}

TEST_CASE("a book can't name the place from which a library is loaded")
{
    MeterBook book;
    CreateDirectory(pathInHome("elsewhere"));
    // A library that could be loaded does lie at the place that the book names. So it is the rule
    // that keeps it out, and not a missing file.
    install("libmeter.so", "elsewhere/other.vlx");
    must(addSourceName(book.enter().classes, pathInHome("elsewhere\\other.vlx").c_str()));
    touchQuietly(book.enter().classes->record);
    book.reopen();
    // Of two sources only gauges.vlx is loaded. For the other one the user is asked once and says
    // no, yet its name stays in the table, so nothing is lost by opening the book.
    CHECK(book.enter().classes->modules.size() == 1);
    CHECK(book.timesAskedForPlace == 1);
    CHECK(sourcesOfTable(book.enter().classes).size() == 2);

    // Nor does one from the net get any.
    book.thread().book->isRemote = true;
    // The reload gives up even gauges.vlx, which was loaded until now, and the meter becomes a
    // placeholder.
    must(BookReloadClassTbl(book.file()));
    CHECK(book.enter().classes->modules.empty());
    CHECK(dataOfMeter(book) == "");
}

TEST_CASE("in secure mode a book gets no library, however it asks")
{
    MeterBook book;
    book.save();
    book.close();
    // The book was made while libraries were allowed. This has to live until the end of the test,
    // as both the opening and the link ask the replaced function. The plus turns the lambda into a
    // plain function pointer.
    const Replaced secureMode(
        bookTrust.allowsLibraries, +[] { return false; });
    book.open();
    CHECK(dataOfMeter(book) == "");
    // A name that the book's table doesn't have, so that this is a new link and not another try at
    // a source it knows.
    install("libmeter.so", "second.vlx");
    CHECK(book.link("second.vlx").status() == Status::ExtensionNotLoaded);
    CHECK(GetModuleHandle("meter") == 0);
}

// Any program may put a text on the clipboard that names one.
TEST_CASE("a picture that rich text takes from another book brings none of its libraries")
{
    // Gives the number of libraries that the process has loaded since it began. It doesn't go down
    // when one is unloaded, so a library that came and went would be noticed as well.
    const auto librariesLoaded = [] {
        unsigned long long count = 0;
        dl_iterate_phdr(
            [](dl_phdr_info* info, size_t, void* to) {
                *static_cast<unsigned long long*>(to) = info->dlpi_adds;
                // The number is the same for the whole process, so the walk can end at its first
                // entry.
                return 1;
            },
            &count);
        return count;
    };
    MeterBook source;
    const GlobalBlock picture = plainBitmap(0xFF);
    const ResourceDataSource data{.block = picture.handle()};
    RESREF resource;
    must(ask(ResMgrImport, &resource, source.thread().book->number, ResourceType::Bitmap, nullptr,
             ResourceSource::BlockOrFile, toArg(&data)));
    source.save();
    // Closed, so that the field has to load the book for itself, with its class table that names
    // gauges.vlx.
    source.close();
    std::string path = source.path;
    // In rich text a backslash begins a control word, so the path is written with slashes.
    std::ranges::replace(path, '\\', '/');
    // The group has no picture data, just the type and id of the resource and the path of its
    // book. The field can get the bitmap from nowhere else.
    const std::string text =
        Format(R"({\rtf1{\pict{\*\brisres\restype%d\resid%d\resbookname %s;\resbookid 0;\resmagic 0 0 0 0 0 0;}}})",
               int(resource.type), resource.id, path.c_str());

    const EditedBook book;
    const OP field = book.at(book.draw(ObjectClass::Field));
    // The first picture brings the filter of pictures.
    must(setProperty(field, Property::RichText, text.c_str()));
    const auto before = librariesLoaded();
    must(setProperty(field, Property::RichText, text.c_str()));
    CHECK(librariesLoaded() == before);
    // Without this, a text whose picture was merely ignored would pass too.
    CHECK(ResMgrLookup(book.thread().book->number, &resource, ResourceType::Bitmap, ResourceBy::Id, resource.id));
}

TEST_CASE("whoever checks a book runs no code that lies beside it")
{
    MeterBook book;
    book.save();
    book.close();
    // The loader tells of each library that it opens.
    setenv("LD_DEBUG", "files", 1);
    setenv("LD_DEBUG_OUTPUT", inHome("loaded").c_str(), 1);
    // The loader reads its variables when a program starts, so they act on the one that is run
    // here and not on the test. The book is named without its folder: of C:\a\b.vlk, b.vlk is
    // left.
    const Finding finding = inspect(book.path.substr(book.path.rfind('\\') + 1), "--check");
    unsetenv("LD_DEBUG");
    unsetenv("LD_DEBUG_OUTPUT");
    CHECK_MESSAGE(finding.code == 0, finding.text);
    CHECK(finding.text.find("objects of gauges.vlx were not asked") != std::string::npos);
    std::string loaded;
    // The loader adds a dot and the process number to the name it is given, as in loaded.4711, so
    // the stem is compared.
    for (const auto& entry : fs::directory_iterator(inHome("")))
        if (entry.path().stem() == "loaded")
            loaded += (std::ostringstream() << std::ifstream(entry.path()).rdbuf()).str();
    // A library that is sure to be loaded has to be in the record, or the absence of gauges.vlx
    // would prove nothing.
    CHECK(loaded.find("libvlbase.so") != std::string::npos);
    CHECK(loaded.find("gauges.vlx") == std::string::npos);
}

TEST_CASE("only libraries with classes and books are linked, each once")
{
    MeterBook book;
    TestBook systemBook;
    systemBook.save();
    // One file that is no library at all, and one that is a library but has no classes to offer.
    // Both are refused with the same status.
    std::ofstream(inHome("letter.txt")) << std::string(400, 'x');
    install("libvltestmodule.so", "plain.dll");

    CHECK(book.link("letter.txt").status() == Status::ExtensionNotLoaded);
    CHECK(book.link("plain.dll").status() == Status::ExtensionNotLoaded);
    CHECK(book.link("nowhere.vlx").status() == Status::NotFound);
    CHECK(LinkSourceFile("gauges.vlx", book.file(), SourceKind::Library).status() == Status::TargetIsOpen);
    CHECK(must(book.link(systemBook.path.c_str())) == Linked::Done);
    book.reopen();
    // The refused files leave no name behind. The two that were linked stand in the order of their
    // linking, and without their folders.
    CHECK(sourcesOfTable(book.enter().classes)
          == std::vector<std::string>{"gauges.vlx", systemBook.path.substr(systemBook.path.rfind('\\') + 1)});
    CHECK(book.enter().classes->loadedSources.size() == 1);
}

TEST_CASE("a book with a control that can't be had opens with a placeholder")
{
    EditedBook book;
    CLASSDESC desc{.table = book.enter().classes,
                   .iconEnabled = true,
                   .clsid = {{1, 2, 3, 4, 5, 6, 7, 8, 9}},
                   .sourceKind = SourceKind::Control};
    VlxClassInfo info{
        {.name = "Dial", .parentName = placeholderBaseName, .handlers = {LinkDefSend, LinkDefGet}, .desc = &desc},
        {Behaviour::Graphic}};
    // Registering comes before drawing because it fills in desc.number, which the next line needs.
    REQUIRE(LinkRegisterClass(0, &info));
    book.draw(desc.number);
    book.reopen();
    CHECK(classOf(book.at(0)) == desc.number);
    // An id that no class was registered with. A new link to it fails, while the book above, which
    // has such a class already, opens all the same.
    const SourceDescription unknown{nullptr, {{9}}, SourceKind::Control};
    CHECK(ClassTblLinkSource(book.enter().book, unknown).status() == Status::ExtensionNotLoaded);
}

TEST_CASE("an extension's message reaches the client with its name, its target and its arguments")
{
    MeterBook book;
    std::string heard;
    book.client = [&](Notice notice, ARG first, ARG) -> ARG {
        if (notice == Notice::ScriptRequest) {
            const auto& request = *pointerIn<const ScriptRequest>(first);
            // Arguments come as pointers to the bare C values, so the number is read as the 16
            // bits that it was sent as. With the name "full" and the value 99 this gives "full99
            // of type 2".
            heard = request.name + std::to_string(loadNumber<int16_t>(request.arguments[0])) + " of type "
                + std::to_string(request.types[0].type);
            CHECK(CdbObjectOfVALUE(request.target) == book.at(0));
        }
        // The client's answer goes back to the sender, which is why the first send below gives 1.
        return 1;
    };
    const int16_t level = 99;
    const void* const arguments[] = {&level};
    const auto send = [&](OP object, uint16_t message) {
        return ask(LinkExecScript, object, message, 0, 1, arguments, 0, 0, 0);
    };
    const OP meter = book.at(0);
    CtxClear();
    CHECK(must(send(meter, meterFull)) == 1);
    CHECK(heard == "full99 of type 2");
    // The class has no message of this number.
    CHECK(send(book.at(0), meterFull + 1).status() == Status::NotFound);
    // A bare block of 4 bytes beside the meter, with 150 as its type. No class has that number, so
    // even a message that the meter knows can't be sent to it.
    CHECK(send(ObjNearToOP(meter, must(ask(ObjNewNear, meter, 150, 4))), meterFull).status() == Status::UnknownClass);
}

TEST_CASE("the table ends with a mark, turns C values into those of scripts, and pumps messages")
{
    const TestBook book;
    BookClient client(book);
    // The entry behind the last slot is -1, so that whoever walks the table can find its end.
    CHECK(toArg(GetVlxLinkPtr()[linkSlotCount]) == -1);

    const uint16_t word = 0xFFFF;
    const int32_t negative = -5, large = 1 << 30;
    const double half = 0.5;
    // Each row is a C type, a pointer to a value of it and the text that a script sees. The word
    // 0xFFFF must come out as 65535 and not as -1, and the last type is refused.
    const struct {
        uint16_t type;
        const void* data;
        const char* text;
    } cases[] = {{vlxWordType, &word, "65535"}, {KindInteger, &negative, "-5"}, {KindLong, &large, "1073741824"},
                 {KindDouble, &half, "0.5"},    {KindString, "text", "text"},   {KindCDbl, &half, "refused"}};
    for (const auto& c : cases) {
        // The value is looked at only after a successful conversion.
        VALUE value;
        CHECK((LinkCtoVALUE(&client, &value, c.type, c.data) ? client.textOf(value) : "refused") == c.text);
    }

    // What earlier tests left in the queue is taken out first, or the count below would be wrong.
    while (LinkMessagePump(100)) {}
    for (int i = 0; i < 2; i++)
        PostMessage(0, WM_USER, 0, 0);
    // One call handles one message: with two posted, the first two calls give 1 and the third
    // finds the queue empty.
    for (const int any : {1, 1, 0})
        CHECK(LinkMessagePump(0) == any);
}
