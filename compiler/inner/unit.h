// What the parts of the compiler share while a text is compiled. Read emit.h and
// symbols.h next.
//
// A Compilation is one call of the compiler. Everything in it lies in its arena
// and goes with it. The text and each handler definition in it has a CompileUnit:
// its variables, its code, the statements that are open. Units nest; the
// innermost one is Compilation::unit.
//
// Whoever finds a mistake in the script throws a CompileError. Nobody catches it
// but the function that started the compilation, so nothing needs undoing on the
// way. Where memory is short std::bad_alloc comes there instead.
#pragma once

#include "compiler/compiler.h"
#include "compiler/inner/emit.h"
#include "compiler/inner/scriptblock.h"
#include "compiler/inner/symbols.h"
#include "generated/mistake.h"

#include <optional>
#include <string>

namespace compiler {

// Of the syntax tree.
struct HandlerNode;
struct Statement;

struct CompileError {
    Mistake number = Mistake::None;
    Span source = {};
    std::string text = {};  // ValueNotUsable: why the value can't be converted; WordOfLanguage: the word
};

// What a statement inside a block can leave or continue. The block's node has it.
struct Scope {
    enum class Kind : uint8_t { Do, While, Conditions, Handler, Step, When, If, Spooler, In };

    Kind kind = Kind::Do;
    Scope* outer = nullptr;
    CodeLabel exit = {};
    CodeLabel next = {};  // where "continue" leads, in loops
    bool isLoop = false;  // repeats its body
    int savedSlot = 0;    // In: holds the window to go back to
};

struct Compilation {
    Compilation(std::string_view source, uint32_t flags, const RunningHandler* running = nullptr)
        : flags(flags), running(running), source(source)
    {
    }
    ~Compilation();
    Compilation(const Compilation&) = delete;
    Compilation& operator=(const Compilation&) = delete;

    const uint32_t flags;
    const RunningHandler* const running;  // with COMPILE_IN_HANDLER
    std::string_view source;              // a NUL follows
    VALUE target = noValue;               // the object that the script belongs to
    Arena arena;
    HandlerArea handlers;                  // finished ones
    std::vector<std::byte> variableTable;  // with COMPILE_VARIABLES
    CompileUnit* unit = nullptr;           // the innermost open one
    Span hiddenFunction = {};              // by one of the language

    // Begins a unit inside the open one, or ends the innermost.
    CompileUnit& open(uint32_t mode);
    void close();

    std::string_view text(Span span) const { return source.substr(span.start, span.length); }

    // Constants as script values. They last as long as the compilation.
    ENVPACKET* values();

    // Makes room in the source and answers where. Names that were taken from the
    // text in front of it stay valid.
    char* InsertIntoSource(uint16_t position, uint16_t count);

private:
    std::optional<ENVPACKET> values_;
    char* copy_ = nullptr;  // of the source, once something was inserted
    size_t room_ = 0;
};

struct CompileUnit {
    CompileUnit(Compilation& compilation, uint32_t flags);

    Compilation& compilation;
    CompileUnit* const outer;
    const uint32_t flags;
    Arena& arena;

    bool literalWords;      // an undeclared name stands for its own text
    bool infersTypes;       // locals without a type get one from their uses
    bool runsText = false;  // the body executes texts, which may use its variables
    unsigned asked = 0;     // how many expressions so far ask scripts

    HandlerNode* handler = nullptr;  // null: a text that runs on its own
    Statement* pending = nullptr;    // what declarations have to do at its beginning

    VariableTable variables;
    EmitContext emitter;

    // Blocks around the statement at hand. The depth also counts branches that
    // have no scope of their own.
    Scope* scope = nullptr;
    int depth = 0;
    void push(Scope* block);
    void pop(Scope* block);

    // Needs that the tree finds out before anything is generated.
    void requestIt() { emitter.ensureIt(); }
    void requestMessageSlots() { emitter.ensureMessageSlots(); }
    void requestAllSlots();  // the body executes texts

    // Slots of 4 bytes that all references of a kind share. Offsets before `rebase`.
    enum Scratch { UserPropertySlot, ElementSlot, PopSlot, ValueSlot };
    int requestScratch(Scratch which);
    int scratchSlot(Scratch which) const { return emitter.rebase(scratch_[which]); }

    VariableDescriptor* find(std::string_view name) const { return variables.find(name); }
    // The variable of that name; a new local one when there is none.
    VariableDescriptor& declareImplicitly(Span name);
    // A node reads or writes the variable.
    void addReference(VariableDescriptor& variable, VariableReference& reference);

    bool isCommandWindow() const { return flags & COMPILE_COMMAND_WINDOW; }

private:
    int scratch_[4] = {};
};

}
