// What the check of compiled scripts lets through.

#include "fixture.h"

TEST_CASE("a checked block shows its handlers")
{
    Assembler code;
    code.enter(1).op(OP_LEAVE).op(OP_RETURN);
    const auto bytes = blockOf({{"a", code}, {"b", code, MessageGet}});
    const auto view = CompiledBlockView::check(bytes);
    REQUIRE(view);
    REQUIRE(view->handlerCount() == 2);
    // Handlers keep the order given to blockOf, so number 1 is b.
    CHECK(view->handler(1).header.kind == MessageGet);
    CHECK(view->handler(1).name == "b");
    // enter(1) begins with OP_ENTER_ARGS, so codeOffset has to count from the start of the block
    // to the first instruction.
    CHECK(uint8_t(bytes[view->handler(1).codeOffset]) == OP_ENTER_ARGS);
}

TEST_CASE("a block cut short, or with any byte changed, is refused or still whole")
{
    Assembler code;
    code.enter(1).named(OP_SEND_NAMED, "message", {0}).to(OP_JUMP, "end").label("end").op(OP_LEAVE).op(OP_RETURN);
    const auto good = blockOf({{"a", code}});
    REQUIRE(CompiledBlockView::check(good));
    // Length 0 is tried too, but not the full one, which was accepted above.
    for (size_t length = 0; length < good.size(); length++)
        CHECK(!CompiledBlockView::check(std::span(good).first(length)));

    for (size_t at = 0; at < good.size(); at++)
        for (int value = 0; value < 256; value++) {
            // A copy of its own size: reading beyond it is noticed.
            std::vector<std::byte> changed(good);
            changed.shrink_to_fit();
            changed[at] = std::byte(value);
            // Some changes still give a valid block, so being accepted is no error; the code of
            // each handler must then begin inside the block.
            if (const auto view = CompiledBlockView::check(changed))
                for (unsigned n = 0; n < view->handlerCount(); n++)
                    CHECK(view->handler(n).codeOffset < changed.size());
        }
}

TEST_CASE("an older script has to be compiled again, a newer one is refused")
{
    auto bytes = blockOf({});
    // The first two bytes decide: 567 is too old and 569 too new, which leaves 568 between them.
    storeNumber<uint16_t>(bytes.data(), 567);
    CHECK(CompiledBlockView::check(bytes).status() == Status::ScriptTooOld);
    storeNumber<uint16_t>(bytes.data(), 569);
    CHECK(CompiledBlockView::check(bytes).status() == Status::NotABook);
}

TEST_CASE("code can only jump to instructions, and only stubs call linked functions")
{
    // A jump counts from the instruction after it. {1} passes one OP_RETURN and lands on the next,
    // but falls into the operand of OP_PUSH_DWORD. routines.size() is the first number beyond the
    // table.
    const struct {
        const char* name;
        Assembler code;
        bool good;
    } cases[] = {
        {"a jump to an instruction", Assembler().op(OP_JUMP, {1}).op(OP_RETURN).op(OP_RETURN), true},
        {"a jump into an instruction", Assembler().op(OP_JUMP, {1}).op(OP_PUSH_DWORD, {0}), false},
        {"a jump out of the code", Assembler().op(OP_JUMP, {1000}), false},
        {"a routine above the table", Assembler().op(OP_CALL_ROUTINE_CALLEE_POPS, {int(routines.size())}), false},
        {"a linked function", Assembler().op(OP_CALL_NATIVE32, {1}), false},
        {"the machine's own end", Assembler().op(OP_EXIT), false},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        // bytes() begins with the handler's header, which checkCode must not take for
        // instructions.
        const std::vector<uint8_t> bytes = c.code.bytes();
        CHECK(bool(checkCode(std::span(bytes).subspan(handlerHeaderBytes))) == c.good);
    }
}
