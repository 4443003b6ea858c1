/*
 * Drives the code emitter by hand and compares what it makes with bytes and listings written out
 * in the tests. A Script supplies the compilation, its unit and its emitter. A test that needs
 * slots for variables declares them first, has allocateVariables deal out the slots, and only then
 * emits code that names one. The result is read back as a finished block, as a listing of
 * instructions or, for refusals, as the number of a CompileError. Type numbers carry a sign: the
 * negative one means the native form of the type.
 */
#include "script.h"

#include "compiler/inner/routinecode.h"

namespace {

// The text that a statement executes.
struct TextNode {
    Literal text;

    // A list of arguments that starts with this node has no second member.
    TextNode* next() const { return nullptr; }
    // Pushes the text in native form, so that it goes to the call as a plain address without a
    // FROM_NATIVE32 behind it.
    void generate(EmitContext& emitter) { emitConstant(emitter, -type::String); }
    // The qualified name is needed: without it the lookup would stop at this member, which takes
    // two arguments, and the call wouldn't compile.
    void emitConstant(EmitContext& emitter, int type) { compiler::emitConstant(emitter, text, type); }
    bool isConstant() const { return true; }
    bool isCommandWindowRef() const { return false; }
    bool isExpression() const { return false; }
    int valueType() const { return type::Void; }
};

}

TEST_CASE("a script is stored byte by byte as books have it")
{
    // The text is 24 characters long. That is the {0, 24} given to finishHandler below, and the 18
    // 00 in the header of the handler.
    Script script("to handle Idle a ... end");
    EmitContext& emitter = script.emitter();
    script.variable("a", type::Value, Storage::Parameter);
    VariableDescriptor& n = script.variable("n", -type::Long);
    VariableDescriptor& s = script.variable("s");
    // An undeclared variable starts with its own name as its value: the code at 6 stores the text
    // "s" in it, while the native n gets 0 at 13.
    s.declared = false;
    // Must come before frameBytes is asked for. It puts s at -4 (FC FF) and n at -8 (F8 FF), so
    // that ADJUST_STACK makes room for 8 bytes.
    allocateVariables(script.unit());

    CodeLabel top, exit;
    emitter.emit(OP_ENTER_ARGS, 4 * emitter.parameterCount());
    emitter.emit(OP_ENTER);
    emitter.emit(OP_ADJUST_STACK, -emitter.frameBytes());
    initialiseVariables(script.unit());
    // The body begins behind the initialisation of the variables, at 21, which the header of the
    // handler holds as 15 00.
    emitter.beginBody();
    emitter.place(top);
    incrementVariable(emitter, n);
    loadVariable(emitter, n, type::Value);
    storeVariable(emitter, s, Store::Own);
    // The label has no place yet, so the distance is filled in later. Distances count from the end
    // of the instruction: this one ends at 35, and 03 00 leads to 38. The jump back ends at 38,
    // and EF FF, which is -17, leads to 21.
    emitter.emit(OP_JUMP_IF_FALSE, exit);
    emitter.emit(OP_JUMP, top);
    emitter.place(exit);
    emitter.emit(OP_LEAVE);
    emitter.emit(OP_RETURN);
    emitter.finishHandler("Idle", 0, {0, 24});

    // Texts are found by distances too. The push at 6 ends at 9, and 22 00 (34) leads to the "s"
    // at 43, right behind the end instruction. The name counts from the header of the handler: 29
    // bytes of header and 45 of code and texts make 74, the 4A 00.
    const std::vector<std::byte> block = script.block();
    CHECK(hex(block)
          == "38 02 01 00 00 00 10 00 16 00 00 00 00 00 00 00 "  // header: it answers message 1
             "01 00 8A A7 00 00 "                                // one handler
             "00 00 00 18 00 4A 00 15 00 00 00 00 00 00 00 "     // kind, source, name, body, no slots of its own
             "00 00 00 00 00 00 00 00 00 00 04 00 04 00 "        // 4 bytes for s, 4 for n
             "29 04 26 0F F8 FF "                                //  0  enter
             "07 22 00 3C 0D FC FF "                             //  6  s = "s"
             "06 00 00 00 00 0D F8 FF "                          // 13  n = 0
             "53 F8 FF "                                         // 21  increment n
             "02 F8 FF 2E 2C 68 FC FF "                          // 24  s = n
             "14 03 00 12 EF FF "                                // 32  to 38, or back to 21
             "27 1D "                                            // 38  leave
             "66 2B 00 73 00 "                                   // 40  end; the text "s"
             "49 64 6C 65 00 ");
    CHECK(CompiledBlockView::check(block));
}

TEST_CASE("a value on the stack gets the type that its place wants")
{
    using namespace type;
    // An empty listing means that nothing has to be done: a Page already is a Value, though a
    // Value needs CONVERT to become a Page. Some ways take two steps, as from -Number to -String,
    // which goes through a value with FROM_NUMBER and then TO_NATIVE.
    const struct {
        int from, to;
        const char* code;
    } cases[] = {
        {-Int, -Long, "CONVERT_NATIVE 8301"},
        {-Word, -Int, "CONVERT_NATIVE 0300"},
        {-Long, -NonZeroWord, "CONVERT_NATIVE 8204"},
        {-Number, -Double, "CONVERT_NATIVE 830E"},
        {-Int, Value, "FROM_NATIVE16 29"},
        {-String, Value, "FROM_NATIVE32 09"},
        {-Double, Number, "FROM_NATIVE64; CONVERT 28"},
        {-Number, -String, "FROM_NUMBER; TO_NATIVE 09"},
        {-Bool, -Bool, ""},
        {Value, -Point, "TO_NATIVE 0C"},
        {Page, Value, ""},
        {Value, Page, "CONVERT 3C"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.from);
        CAPTURE(c.to);
        Script script("");
        script.emitter().convert(c.from, c.to);
        CHECK(script.listing() == c.code);
    }
}

TEST_CASE("two types have one that holds the values of both")
{
    using namespace type;
    // The order of the two matters: -Int with -String gives Value, but -String with -Int gives
    // String. Two native numbers may need a third type, as -Double and -Int, which meet in
    // -Number. Types with nothing closer in common, such as Page and Book, end in Value.
    const struct {
        int a, b, common;
    } cases[] = {
        // clang-format off
        {-Int, -Long, -Long},   {-Long, -Int, -Long},       {-Int, -Word, -Int},    {-Int, -Number, -Number},
        {-Int, -String, Value}, {-Double, -Int, -Number},   {-Double, Double, -Double}, {-Number, -Double, -Number},
        {-String, -Int, String}, {-String, Value, Value},   {-Bool, Bool, -Bool},   {-Bool, -Align, Value},
        {Page, Page, Page},     {Page, Book, Value},        {Value, -Int, Value},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.a);
        CAPTURE(c.b);
        CHECK(commonType(c.a, c.b) == c.common);
    }
}

TEST_CASE("a constant is pushed in the form that its place wants")
{
    using namespace type;
    using K = Literal::Kind;
    // The smallest push that holds the number is chosen, so the cases stand on both sides of a
    // limit: 255 fits a byte, 256 takes a word and 0x10000 a double word. A point has x in the low
    // word, so (1, 2) is 00020001, and (40000, -40000) ends at the limits of 16 bits, 7FFF and
    // 8000. With COMPILE_IN_HANDLER a text or a fraction wanted as a Value is pushed natively and
    // converted; without it, its address in the code is pushed.
    const struct {
        Literal literal;
        int type;
        std::string code;
        uint32_t flags = 0;
    } cases[] = {
        {{K::Number, {}, "255"}, -Int, "PUSH_BYTE FF"},
        {{K::Number, {}, "256"}, -Int, "PUSH_WORD 0100"},
        {{K::Number, {}, "12.000"}, Int, "PUSH_DWORD 0800000C"},
        {{K::Number, {}, "255"}, -Number, "PUSH_NUMBER_BYTE FF"},
        {{K::Number, {}, "256"}, -Number, "PUSH_NUMBER_WORD 0100"},
        {{K::Number, {}, "65535"}, -Number, "PUSH_NUMBER_WORD FFFF"},
        {{K::Number, {}, "0x10000"}, -Number, "PUSH_NUMBER_DWORD 00010000"},
        {{K::Number, {}, "0.5"}, -Number, "PUSH_QWORD 3FE0000000000000; PUSH_DWORD 00000000; PUSH_BYTE 00"},
        {{K::Number, {}, "0.5"}, Value, "PUSH_CODE_ADDRESS 0004; LITERAL_DOUBLE"},
        {{K::Number, {}, "0.5"}, Value, "PUSH_QWORD 3FE0000000000000; FROM_NATIVE64", COMPILE_IN_HANDLER},
        {{K::Number, {}, "4000000000"}, -Dword, "PUSH_DWORD EE6B2800"},
        {{K::Integer, {}, "", -1}, Value, "PUSH_DWORD FFFFFFFF; FROM_NATIVE32 2C"},
        {{K::Integer, {}, "", 7}, Value, "PUSH_DWORD 00000007; FROM_NATIVE32 2D"},
        {{K::Integer, {}, "", 7}, -String, "PUSH_DWORD 00000007; FROM_NATIVE32 2D; TO_NATIVE 09"},
        {{K::Text, {}, "12"}, -Long, "PUSH_DWORD 0000000C"},
        {{K::Text, {}, "ab"}, Value, "PUSH_CODE_ADDRESS 0004; LITERAL_STRING"},
        {{K::Text, {}, "ab"}, Value, "PUSH_POOL_ADDRESS 0005; FROM_NATIVE32 09", COMPILE_IN_HANDLER},
        {{K::Text, {}, ""}, -String, "PUSH_DWORD 00000000"},
        {{K::Word, {}, "ab"}, Page, "PUSH_CODE_ADDRESS 0006; LITERAL_STRING; CONVERT 3C"},
        {{K::Point, {}, "", packPoint(40000, -40000)}, -Point, "PUSH_DWORD 80007FFF"},
        {{K::Point, {}, "", packPoint(1, 2)}, Value, "PUSH_DWORD 00020001; FROM_NATIVE32 0C"},
        {{K::Keyword, {}, "", 128 << 16 | 1}, -Bool, "PUSH_BYTE 01"},
        {{K::Keyword, {}, "", 128 << 16 | 1}, Value, "PUSH_DWORD 7C800001"},
        {{K::Keyword, {}, "", 0x10001}, -Word, "PUSH_DWORD 00000000"},
        {{K::Named, {}, "", 1}, -String, "PUSH_DWORD 00000000"},
        {{K::Named, {}, "", 1}, Value, "PUSH_DWORD 04000001"},
        {{K::Named, {}, "", 2}, Value, "PUSH_CODE_ADDRESS 0004; LITERAL_DOUBLE"},
        {{K::Named, {}, "", 5}, Value, "PUSH_CODE_ADDRESS 0004; LITERAL_STRING"},
        {{K::Named, {}, "", 0xFFF0}, -Int, "PUSH_BYTE 10"},
        {{K::Named, {}, "", 11}, Value, "PUSH_DWORD 0C000000"},
        {{K::Named, {}, "", 12}, -Color, "PUSH_DWORD 000000FF"},
        {{K::Text, {}, "1,2"}, -Point, "PUSH_DWORD 00020001"},
        {{K::Word, {}, "true"}, -Bool, "PUSH_BYTE 01"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.code);
        VariablesRecord variables;
        // Stands for a handler that is being run and has no variables. The Script gets its
        // address, so it has to outlive the Script.
        const RunningHandler running{.variables = &variables};
        Script script("", COMPILE_BLOCK | c.flags, &running);
        // The table is const, so emitConstant gets a copy that it may change.
        Literal literal = c.literal;
        emitConstant(script.emitter(), literal, c.type);
        CHECK(script.listing() == c.code);
    }
}

TEST_CASE("a constant that doesn't fit its place is refused where it stands")
{
    using namespace type;
    // Two refusals are told apart. 33269 is for a number that converts but lies outside what the
    // place takes, as 40000 for PlusInt or 0 for -NonZeroWord. 33268 is for a text that doesn't
    // convert at all, and 5000000000 for -Long counts as such.
    const struct {
        const char* text;
        int type;
        int error;
    } cases[] = {
        // clang-format off
        {"32767", PlusInt, 0},      {"40000", PlusInt, 33269},  {"-1", -PlusInt, 33269},    {"65535", -NonZeroWord, 0},
        {"0", -NonZeroWord, 33269}, {"0", PlusLong, 33269},     {"-32768", -Int, 0},        {"-32769", -Int, 33269},
        {"abc", -Int, 33268},       {"abc", -Number, 33268},    {"5000000000", -Long, 33268}, {"-1", Long, 0},
        {"maybe", -Bool, 33268},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        CAPTURE(c.type);
        Script script("");
        Literal literal{.source = {5, 3}, .text = c.text};
        try {
            emitConstant(script.emitter(), literal, c.type);
            // Reached when nothing was thrown. Without this check a constant that is wrongly
            // accepted would pass the test.
            CHECK(c.error == 0);
        } catch (const CompileError& error) {
            CHECK(int(error.number) == c.error);
            // The mistake has to point at the literal itself, here 3 characters from position 5,
            // since that is what the user gets to see marked.
            CHECK(error.source == literal.source);
            // Only a conversion has reasons of its own.
            CHECK(error.text.empty() == (c.error != 33268));
        }
    }
}

TEST_CASE("two quotes in a text stand for the second one")
{
    // The quotes of a pair may differ: a \x93 followed by a plain quote gives the plain one. That
    // case can't be a raw string, where \x93 would be four characters.
    const struct {
        std::string_view quoted, text;
    } cases[] = {
        {R"("")", ""},       {R"("a")", "a"},        {R"("a""b")", R"(a"b)"},
        {R"("""")", R"(")"}, {"\"\x93\"x\"", "\"x"}, {R"("a""""b""")", R"(a""b")"},
    };
    Arena arena;
    for (const auto& c : cases)
        CHECK(textLiteral(arena, c.quoted, {}).text == c.text);
}

TEST_CASE("equal literals are kept once, and a text always ends")
{
    Script script("");
    EmitContext& emitter = script.emitter();
    // The three distances count from the ends of the pushes, at 3, 6 and 9. The first two lead to
    // the same text, 3 + 10 = 6 + 7 = 13, although their second arguments differ; the empty text
    // is at 9 + 3 = 12.
    emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal("12345678", false));
    emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal("12345678", true));
    emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal("", true));
    CHECK(script.listing() == "PUSH_POOL_ADDRESS 000A; PUSH_POOL_ADDRESS 0007; PUSH_POOL_ADDRESS 0003");
}

TEST_CASE("no two slots of a frame overlap")
{
    Script script("to test p");
    CompileUnit& unit = script.unit();
    // Asks for the slots that a handler otherwise has only when it needs them, so that the frame
    // holds as many kinds of slots as possible.
    unit.requestAllSlots();
    const int loop = unit.emitter.allocateBlock(16);
    unit.requestScratch(CompileUnit::PopSlot);
    // Pairs of a slot and its size in bytes. The slot comes first so that sorting orders them by
    // place.
    std::vector<std::pair<int, int>> slots;
    for (const char* name : {"a", "b", "c", "d"})
        script.variable(name, name[0] % 2 ? -type::Number : type::Value);
    script.variable("e", -type::Int, Storage::System);
    allocateVariables(unit);

    const EmitContext& emitter = unit.emitter;
    // A system variable takes 4 bytes in the frame whatever its type is, so its own stackBytes
    // don't count here.
    for (const VariableDescriptor& v : unit.variables)
        slots.push_back({v.slot, v.isSystem() ? 4 : v.stackBytes});
    // The block for the loop was taken before the variables had their slots, so rebase has to turn
    // it into its place in the finished frame.
    slots.insert(slots.end(),
                 {{emitter.rebase(loop), 16},
                  {unit.scratchSlot(CompileUnit::PopSlot), 4},
                  {emitter.textRecordSlot(), 12},
                  {emitter.itSlot(), 4},
                  {emitter.messageSlot(), 4},
                  {emitter.messageSlot() - 4, 4}});
    std::ranges::sort(slots);
    // Walks from the lowest slot up to 0. Every slot must begin exactly where the one before it
    // ended, so a gap fails as well as an overlap.
    int next = -int(emitter.frameBytes());
    for (const auto& [slot, bytes] : slots) {
        CHECK(slot == next);
        next = slot + bytes;
    }
    CHECK(next == 0);
}

TEST_CASE("what the machine can't count is refused")
{
    // OP_ENTER is a single byte, so the number of instructions is the number of bytes. Emitting
    // 65600 of them must already be refused, before a handler is finished.
    const auto fill = [](EmitContext& emitter, int bytes) {
        for (int n = 0; n < bytes; n++)
            emitter.emit(OP_ENTER);
    };
    const struct {
        const char* what;
        int error;
        // A plain function pointer, to which only lambdas without captures convert. That is why
        // fill is handed over as an argument instead of being captured.
        void (*action)(Script&, decltype(fill));
    } cases[] = {
        {"63 parameters", 0,
         [](Script& s, auto) {
             // The name is a temporary string, so the arena keeps a copy for the variable to refer
             // to.
             for (int n = 0; n < 63; n++)
                 s.variable(s.compilation.arena.keep(std::to_string(n)), 0, Storage::Parameter);
         }},
        {"64 parameters", 33283,
         [](Script& s, auto) {
             for (int n = 0; n < 64; n++)
                 s.variable(s.compilation.arena.keep(std::to_string(n)), 0, Storage::Parameter);
         }},
        {"an array without dimensions", 33290, [](Script& s, auto) { s.variable("a", type::Array); }},
        {"a frame of more than 32 KB", 33274,
         [](Script& s, auto) {
             // 2048 blocks of 16 bytes are 32768 bytes, one more than a signed word can count
             // upwards.
             for (int n = 0; n < 2048; n++)
                 s.emitter().allocateBlock(16);
         }},
        {"a jump over 32 KB", 33274,
         [](Script& s, auto fill) {
             CodeLabel end;
             s.emitter().emit(OP_JUMP, end);
             fill(s.emitter(), 33000);
             s.emitter().place(end);
             // The distance is known only when the label is placed or the code is put together, so
             // both steps belong to the case.
             s.listing();
         }},
        {"a jump back over 32 KB", 33274,
         [](Script& s, auto fill) {
             CodeLabel top;
             s.emitter().place(top);
             fill(s.emitter(), 33000);
             s.emitter().emit(OP_JUMP, top);
             s.listing();
         }},
        {"code of 64 KB", 33274, [](Script& s, auto fill) { fill(s.emitter(), 65600); }},
        {"a block of 65379 bytes", 0,
         [](Script& s, auto fill) {
             // What is taken off is the rest of the block: 22 bytes for its header and the entry
             // of one handler, 29 for the header of the handler, 3 for the end instruction and 5
             // for "test" with its zero. The 65320 bytes that remain make the largest block that
             // is accepted.
             fill(s.emitter(), 65379 - 22 - 29 - 3 - 5);
             s.emitter().finishHandler("test", 0, {});
             s.block();
         }},
        {"a block of 65380 bytes", 33274,
         [](Script& s, auto fill) {
             fill(s.emitter(), 65380 - 22 - 29 - 3 - 5);
             s.emitter().finishHandler("test", 0, {});
             s.block();
         }},
    };
    for (const auto& c : cases) {
        CAPTURE(c.what);
        Script script("");
        CHECK(errorOf([&] { c.action(script, fill); }) == c.error);
    }
}

TEST_CASE("a script has one handler of each name and kind")
{
    // Names are compared without regard to case, so "REFRESH" collides with "refresh" of the same
    // kind 0. Kinds 1 and 8 may use the name again.
    const struct {
        const char* name;
        uint8_t kind;
        int error;
    } cases[] = {
        {"refresh", 0, 0}, {"Refresh", 1, 0}, {"refresh", 8, 0}, {"REFRESH", 0, 33298}, {"rightButtonDown", 0, 0},
    };
    Script script("");
    for (const auto& c : cases) {
        script.compilation.open(1);
        CHECK(errorOf([&] { script.emitter().finishHandler(c.name, c.kind, {}); }) == c.error);
        // Closed after the refused handler too, so that the next case can open the compilation
        // again.
        script.compilation.close();
    }
    const std::vector<std::byte> block = script.block();
    const auto view = CompiledBlockView::check(block);
    REQUIRE(view);
    // Four of the five: the refused one has left nothing in the block.
    CHECK(view->handlerCount() == 4);
    CHECK(view->header().notifyFlag == 1);
    CHECK(view->header().messageMask == 0x80000000);
}

TEST_CASE("without a block code is only counted, for the debugger's table")
{
    std::string tables[2];
    // The first pass makes a block, the second one doesn't; the flag serves as the index of the
    // table.
    for (const bool counted : {false, true}) {
        Script script("", COMPILE_DEBUG | (counted ? 0u : uint32_t{COMPILE_BLOCK}));
        EmitContext& emitter = script.emitter();
        CodeLabel end;
        emitter.record(DebugKind::HandlerHeader, {0, 7});
        emitter.emit(OP_JUMP, end);
        emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal("text", true));
        // Recorded behind a jump and a push of 3 bytes each, so its offset is 6, the 06 00 in the
        // second record. The offsets come out the same without a block only if instructions that
        // aren't stored still count with their full length.
        emitter.recordStatement({8, 3});
        emitter.place(end);
        emitter.finishHandler("test", 0, {});
        uint16_t size = 0;
        const HGLOBAL table = script.compilation.handlers.makeDebugTable(&size);
        // The bytes are turned into text here because the table is freed right after.
        tables[counted] = hex({static_cast<std::byte*>(GlobalLock(table)), size});
        GlobalFree(table);
    }
    CHECK(tables[0] == "02 00 03 00 00 00 00 00 07 00 00 00 06 00 08 00 03 00 FF FF ");
    CHECK(tables[1] == tables[0]);
}

TEST_CASE("a handler that executes a text tells it where its variables are and where to go on")
{
    Script script("");
    CompileUnit& unit = script.unit();
    script.variable("n");
    unit.requestAllSlots();
    allocateVariables(unit);
    TextNode text{{.text = "n = 1"}};
    const Cfun& routine = getCfun(Routine::Execute);
    // The arguments have to be on the stack before the call, and emitCall wants to know how many
    // bytes they take.
    const unsigned bytes = emitArgs(routine, unit.emitter, &text);
    emitCall(routine, text, unit.emitter, bytes, type::Void, ResultUse::Wanted);
    // PUSH_CODE_OFFSET tells where to go on: 6 bytes past its end, over the call (3), DUPLICATE
    // (2) and JUMP_TO_ADDRESS (1), which is at ADJUST_STACK.
    CHECK(
        script.listing()
        == "LOAD_SPECIAL 08; PUSH_WORD FFE4; PUSH_WORD FFFC; PUSH_POOL_ADDRESS 0018; PUSH_POOL_ADDRESS 000F; "
           "PUSH_CODE_OFFSET 0006; CALL_FUNCTION_CALLEE_POPS_B 001D; DUPLICATE 04; JUMP_TO_ADDRESS; ADJUST_STACK 0004");
}

TEST_CASE("an executed text goes back to a place in stored code or in another text")
{
    // The number itself tells which it is. Up to FFFF it is an offset in stored code, reached with
    // JUMP_TO_OFFSET; from 10000 on it is an address.
    const struct {
        uint32_t resume;
        const char* code;
    } cases[] = {
        {0x12, "PUSH_BYTE 12; JUMP_TO_OFFSET"},
        {0xFFFF, "PUSH_WORD FFFF; JUMP_TO_OFFSET"},
        {0x10000, "PUSH_DWORD 00010000; JUMP_TO_ADDRESS"},
    };
    for (const auto& c : cases) {
        Script script("");
        script.emitter().resume(c.resume);
        CHECK(script.listing() == c.code);
    }
}
