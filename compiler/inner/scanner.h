// Reads the text of a script token by token. What a word is depends on what the
// parser can take where it stands, so the scanner asks it (yyexpect).
#pragma once

#include "compiler/inner/unit.h"

struct yypstate;  // the parser's stacks

// Whether the parser would take this token of tokens.def next.
bool yyexpect(const yypstate& parser, int token);
// Whether it would take this token, and the second one as the beginning of what belongs to it.
bool yybegins(const yypstate& parser, int token, int second);

namespace compiler {

// Longer texts have places that 16 bits can't tell.
constexpr size_t longestSource = 65450;

// The names of objects and properties that the target of a script knows. Without
// a target it knows none. -1: unknown.
class ObjectNames {
public:
    virtual ~ObjectNames() = default;

    virtual int objectClass(std::string_view) { return -1; }
    virtual int property(int /* objectClass */, std::string_view) { return -1; }
    virtual int propertyType(int /* objectClass */, int /* property */) { return -1; }

    // Of any object: those that can be drawn and selected.
    virtual int anyObjectClass(std::string_view name);
};

struct RawToken {
    enum Kind : uint8_t {
        End,
        EndOfLine,
        String,
        Number,
        Sign,
        Key,
        Command,
        Function,
        Property,
        SystemProperty,  // value: number in the tables of words
        Word,            // value: token of a constant or context word, -1 for a plain name
        ObjectClass,
        DllType,
        VariableType,
        ResourceType,
    };

    Kind kind = End;
    int32_t value = -1;
    Span span;

    bool isName() const { return kind == Word && value == -1; }
};

class Scanner {
public:
    Scanner(Compilation& compilation, ObjectNames& objects, const yypstate& parser)
        : compilation_(compilation), objects_(objects), parser_(parser)
    {
    }

    RawToken ScanToken();

    // The next word is a name, whatever it means elsewhere. A token that comes
    // from somewhere else than ScanToken must be counted.
    void nextIsName() { countdown_ = 1; }
    void countToken() { countdown_ = countdown_ == 1 ? 2 : 0; }

    bool readsDllTypes = false;
    bool lookAhead = true;  // off: the parser isn't where the token stands

private:
    const char* begin() const { return compilation_.source.data(); }
    Span spanOf(const char* from, const char* to) const;
    [[noreturn]] void fail(Mistake number, const char* from, const char* to) const;
    bool canTake(int token) const { return lookAhead && yyexpect(parser_, token); }

    const char* skipBlanks(const char* at) const;
    const char* stringEnd(const char* at) const;
    const char* numberEnd(const char* at) const;
    RawToken word(const char* from, const char* to);
    int propertyOfTarget(std::string_view name, const char* behind);

    Compilation& compilation_;
    ObjectNames& objects_;
    const yypstate& parser_;
    size_t position_ = 0;
    uint8_t countdown_ = 0;
};

}
