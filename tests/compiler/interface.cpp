// What callers of the compiler get, and what the script debugger is told.

#include "compile.h"

#include "base/value/heap.h"
#include "common/globalblock.h"
#include "compiler/inner/symbols.h"
#include "compiler/inner/variablelist.h"
#include "platform/module.h"
#include "platform/window.h"

#include "platform/text.h"

#include <doctest/doctest.h>

using namespace compiler;

namespace {

// What a compilation has handed out.
struct Compiled : COMPILECTX {
    ENVPACKET environment;
    int result;

    // The base gets the address of environment before that member is constructed. Nothing looks at
    // it until the body compiles, when it exists.
    explicit Compiled(const std::string& text, uint32_t flags) : COMPILECTX{.packet = &environment}
    {
        result = CompilerCompileText(this, anyBook, text.c_str(), flags);
    }
    // The blocks belong to this object, so it mustn't be copied: both copies would free them.
    ~Compiled()
    {
        // The table of variables is handed out as a pointer, while the others are handles, so its
        // handle has to be looked up first.
        for (const HGLOBAL each : {block, source, debugTable, variableTable ? GlobalHandle(variableTable) : 0})
            if (each)
                GlobalFree(each);
    }

    // Uses blockSize and not GlobalSize, since a global block may be larger than what was asked
    // for.
    std::span<const std::byte> bytes() const { return {static_cast<const std::byte*>(GlobalLock(block)), blockSize}; }
    // Gives back the stored source as text, or an empty text when there is no source or it can't
    // be expanded.
    std::string text() const
    {
        ExpandedText expanded;
        if (!source || !CompilerExpandText(&expanded, GlobalLock(source)))
            return "";
        // The size counts the zero at the end, which the string leaves out.
        std::string all(static_cast<const char*>(GlobalLock(expanded.text)), expanded.size - 1u);
        GlobalFree(expanded.text);
        return all;
    }
};

}

TEST_CASE("flags tell what is handed out, and under which name")
{
    // The low two bits choose what the text is, with 0 taken as handlers like 1. Of the others,
    // 0x20 brings block and source, 0x40 the debug table and 4 the table of variables. With 0x10
    // the code is named CmdWindow and has kind 65. For example, 0x65 is 0x40 + 0x20 + 4 + 1 and
    // hands out all four.
    const struct {
        std::string text;
        uint32_t flags;
        std::string blocks, handler, source;
    } cases[] = {
        {"to handle a\nend", 1, "", "", ""},
        {"to handle a\nend", 0x20, "block source ", "a 0", "to handle a\nend"},
        {"to get a\nreturn 1\nend", 0x41, "debug ", "", ""},
        {"to handle a b\nend", 0x65, "block source debug variables ", "a 0", "to handle a b\nend"},
        {"1 + 2", 163, "block source ", "<Execute/Evaluate body> 0", "1 + 2"},
        {"beep 1", 0xA2, "block source ", "<Execute/Evaluate body> 0", "beep 1"},
        {"beep 1", 178, "block source ", "CmdWindow 65", "beep 1"},
        {"1 + 2", 0x33, "block source ", "CmdWindow 65", "1 + 2"},
        {"beep 1", 0x22, "block source ", "<Execute/Evaluate body> 0", "beep 1"},
        // The text is kept as it was read.
        {"pageList = speed", 0x122, "block source ", "<Execute/Evaluate body> 0", "@pageList = @speed"},
    };
    for (const auto& [text, flags, blocks, handler, source] : cases) {
        CAPTURE(text);
        CAPTURE(flags);
        const Compiled made(text, flags);
        REQUIRE(made.result == 1);
        CHECK(std::string(made.block ? "block " : "") + (made.source ? "source " : "")
                  + (made.debugTable ? "debug " : "") + (made.variableTable ? "variables " : "")
              == blocks);
        CHECK(made.text() == source);
        // Without a block there is no handler whose name could be compared.
        if (!made.block)
            continue;
        const auto view = CompiledBlockView::check(made.bytes());
        REQUIRE(view);
        const CompiledBlockView::Handler first = view->handler(0);
        CHECK(std::string(first.name) + " " + std::to_string(first.header.kind) == handler);
    }
}

TEST_CASE("a text that doesn't compile leaves its mistake and nothing else")
{
    std::string large;
    // Makes 12 handlers of 499 statements; every 500th line ends the handler before it and begins
    // the next. The text has about 60000 characters and so could still be stored, but its code is
    // too large.
    for (int n = 0; n < 6000; n++)
        large += n % 500 ? "f(a)=g(b)\n" : (n ? "end\n" : "") + ("to handle a" + std::to_string(n)) + "\n";
    large += "end";
    // Positions count from the start of the whole text: "beep 1" and its line end are 7
    // characters, "beep " 5 more, so the "x" with its quotes is at 12 and 3 long.
    const struct {
        std::string text;
        uint32_t flags;
        CompileState state;
        uint16_t number, position, length;
        std::string message;
    } cases[] = {
        {"beep 1\nbeep \"x\"", 0x62, CompileState::Mistake, 33268, 12, 3, "Outside the range 0 to 65535: x."},
        {"beep 1 2", 0x62, CompileState::Mistake, 33267, 7, 1, "Syntax error."},
        {large, 0x21, CompileState::TooLarge, 33274, 0, 0, "The script is too large."},
        {"beep 1", 0x62, CompileState::Good, 0, 0, 0, ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text.substr(0, 30));
        const Compiled made(c.text, c.flags);
        CHECK(made.result == (c.number == 0));
        CHECK(made.errorState == c.state);
        CHECK(made.errorNumber == c.number);
        CHECK(made.errorPosition == c.position);
        CHECK(made.errorLength == c.length);
        CHECK(made.errorText == c.message);
        // Holds in both directions: a mistake leaves no block behind, and success has something to
        // hand out.
        CHECK((made.block || made.source || made.debugTable) == (c.number == 0));
    }
}

TEST_CASE("every mistake has a text, also where only readers are installed")
{
    // Finds the library only if it is already loaded, so its absence ends the test here.
    const HMODULE library = GetModuleHandle("VLCOMP.DLL");
    REQUIRE(library);
    // The same numbers that the test of mistakes goes through, whether a script can cause them or
    // not.
    for (uint32_t number = 33266; number <= 33307; number++) {
        CAPTURE(number);
        const std::string text = LoadString(library, number);
        CHECK(!text.empty());
        CHECK(text.size() <= 89);
    }
}

TEST_CASE("a text can be stored without compiling it")
{
    // 65450 characters are the most that can be stored; one more is refused with 33274, the number
    // for a script that is too large. What the text says doesn't matter, as nothing is compiled.
    const struct {
        std::string text;
        uint32_t flags;
        bool stored;
    } cases[] = {
        {"this is no script", 0, true},
        {"this is no script", COMPILE_OLD_NAMES, true},
        {std::string(65450, '.'), 0, true},
        {std::string(65451, '.'), 0, false},
    };
    for (const auto& [text, flags, stored] : cases) {
        CAPTURE(text.size());
        COMPILECTX context;
        REQUIRE(CompilerJustSetText(&context, text.c_str(), flags) == stored);
        CHECK(context.block == 0);
        if (!stored) {
            // A refusal leaves no source, so there is nothing to free before going on.
            CHECK(context.source == 0);
            CHECK(context.errorNumber == 33274);
            continue;
        }
        // The block has no bytes beyond the stored text, so either size may be used.
        CHECK(GlobalSize(context.source) == context.sourceSize);
        ExpandedText expanded;
        REQUIRE(CompilerExpandText(&expanded, GlobalLock(context.source)));
        CHECK(static_cast<const char*>(GlobalLock(expanded.text)) == text);
        CHECK(expanded.size == text.size() + 1);
        // COMPILE_OLD_NAMES is kept with the text as a mark and comes back when it is expanded.
        CHECK(expanded.marked == (flags != 0));
        GlobalFree(expanded.text);
        GlobalFree(context.source);
    }
}

TEST_CASE("a stored text without an end is not read beyond its block")
{
    // Five letters and no zero. CompilerExpandText gets just the pointer, so the limit has to come
    // from the block itself.
    const GlobalBlock letters(GlobalAlloc(0, 5));
    std::ranges::fill(letters.bytes(), std::byte{'a'});
    ExpandedText expanded;
    CHECK(!CompilerExpandText(&expanded, letters.bytes().data()));
}

TEST_CASE("a property's number tells its name and its type")
{
    // Type 0 doesn't mean that a number is unknown: icon has it too. An unknown number is told by
    // the result and the empty name.
    const struct {
        uint32_t number;
        std::string name;
        int type;
    } cases[] = {
        {16389, "caption", 9}, {16388, "bounds", 13}, {16404, "icon", 0}, {16411, "", 0}, {1, "", 0}, {0x9005, "", 0},
    };
    for (const auto& [number, name, type] : cases) {
        CAPTURE(number);
        PropertyInfo info;
        CHECK(CompilerPropInfoFromIndex(number, &info) == !name.empty());
        CHECK(info.name == name);
        CHECK(info.type == type);
    }
}

TEST_CASE("letters' case doesn't change the hash of a variable")
{
    CHECK(CompilerHashVarName("") == 8121);
    // The letters are taken as small ones and joined in base 128: 97 * 128 + 98 = 12514. The
    // remainder by 8123 is 4391, which goes into the high word; the low word is 8121 - 4391 =
    // 3730. An empty name has remainder 0 and so gives 8121.
    CHECK(CompilerHashVarName("aB") == ((97 * 128 + 98) % 8123 << 16 | (8121 - (97 * 128 + 98) % 8123)));
    CHECK(CompilerHashVarName("Total") == CompilerHashVarName("tOTAL"));
    // Starts at 1 because a zero would end the string and leave an empty name.
    for (int c = 1; c < 256; c++) {
        CAPTURE(c);
        const std::string letter(1, char(c));
        CHECK(CompilerHashVarName(letter.c_str()) == CompilerHashVarName(CharLower(std::string_view(letter)).c_str()));
    }
}

TEST_CASE("the debugger finds the part of a text that belongs to a place in the code")
{
    using enum DebugKind;
    // Two handlers; the entries are told apart by their lengths.
    const struct {
        DebugRecord records[6];
        uint16_t end;
    } table[] = {{{{HandlerHeader, 0, 0, {10, 11}},
                   {Statement, 0, 8, {20, 9}},
                   {Expression, 0, 8, {22, 3}},
                   {Statement, 0, 15, {30, 7}},
                   {Statement, 0, 15, {32, 2}},
                   {HandlerEnd, 0, 20, {40, 4}}},
                  0}};
    // Built as the debugger gets it: for each handler a count and its records, and FFFF behind the
    // last one.
    std::vector<std::byte> bytes;
    const auto word = [&](uint16_t number) {
        bytes.resize(bytes.size() + 2);
        storeNumber<uint16_t>(&bytes[bytes.size() - 2], number);
    };
    // The second handler has the same offsets in its code, but its text lies 100 further on, so an
    // offset alone doesn't tell the two apart.
    for (const uint16_t shift : {0, 100}) {
        word(6);
        for (DebugRecord record : table->records) {
            record.source.start = uint16_t(record.source.start + shift);
            const auto* const from = reinterpret_cast<const std::byte*>(&record);
            bytes.insert(bytes.end(), from, from + sizeof record);
        }
    }
    word(0xFFFF);

    const auto shown = [](const void* entry) {
        const Span span = static_cast<const DebugRecord*>(entry)->source;
        return std::to_string(span.start) + "+" + std::to_string(span.length);
    };
    // The second number is a position in the text and picks the handler: 10 is in the first, 150
    // in the second, and 0, before both, gives the first. In the handler the last entry at or
    // before the offset counts, except that a statement goes before an expression that begins at
    // the same offset.
    const struct {
        uint32_t offset, handler;
        std::string entry;
    } places[] = {
        {8, 10, "20+9"},                                        // the statement, not a part of it
        {9, 10, "22+3"},  {5, 10, "10+11"},  {15, 10, "32+2"},  // the last of several that begin there
        {18, 10, "32+2"}, {8, 150, "120+9"}, {8, 0, "20+9"},
    };
    for (const auto& [offset, handler, entry] : places) {
        CAPTURE(offset);
        CAPTURE(handler);
        CHECK(shown(CompilerDebugEntryFromPCoffset(bytes.data(), offset, handler, nullptr)) == entry);
    }
    // The innermost entry around the position is wanted: 23 lies in 22+3, 27 only in 20+9. Where
    // no entry reaches, the last one that begins before it counts, so 29, just past 20+9, gives
    // 22+3, and 90 gives the end of the first handler.
    const struct {
        uint32_t position;
        std::string entry;
    } positions[] = {
        {23, "22+3"}, {27, "20+9"}, {29, "22+3"}, {15, "10+11"},
        {33, "32+2"}, {35, "30+7"}, {90, "40+4"}, {123, "122+3"},
    };
    for (const auto& [position, entry] : positions) {
        CAPTURE(position);
        CHECK(shown(CompilerDebugEntryFromText(bytes.data(), position)) == entry);
    }
}
