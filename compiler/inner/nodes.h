// The syntax tree of a handler, or of a text that is compiled on its own.
//
// The rules of the grammar make its nodes. Then three passes go through it (Pass):
// they find out which slots the handler needs, bind the names and settle the
// types. What nodes write in the end (generate, emit…) stands apart from that:
//
//     expressioncode.cpp   values
//     accesscode.cpp       handlers, messages, properties and other references
//     controlcode.cpp      blocks, and the ways out of them
//     statementcode.cpp    all other statements
//     dllcode.cpp          functions of outside libraries
//
// Nodes lie in the arena of the compilation and are never destroyed one by one.
#pragma once

#include "compiler/inner/bindings.h"
#include "compiler/inner/literals.h"
#include "compiler/inner/routinecode.h"

namespace compiler {

// What a node is among those of its class. Words and signs have their numbers of tokens.def.
namespace kind {
enum : uint16_t { Characters = 325, Items = 398, Textlines = 499, Words = 555 };
enum : uint16_t { CommandWindow = 332, It = 397, ResourceObject = 1000 };
enum : uint16_t { And = 435, Not = 462, Or = 464 };
enum : uint16_t { Put, Increment, Decrement, Push, Pop, FormatDate = 340, FormatNumber = 427, FormatTime = 539 };
enum : uint16_t { Return, Break, BreakSystem, BreakWhile, BreakDo, BreakConditions, BreakStep, BreakIn };
enum : uint16_t { Continue = BreakIn + 1, ContinueWhile, ContinueDo, ContinueStep };
enum : uint16_t { Send, SendSystem, ForwardMessage, SendNotifyBefore = 560, SendNotifyAfter = 561 };
enum : uint16_t { Forward, ForwardParent, ForwardSystem };
// As compiled scripts number them.
enum : uint16_t { ToHandle = 0, ToGet = 1, ToSet = 2, NotifyBefore = 4, NotifyAfter = 8 };
}

enum class Implicit : uint8_t { ThisBook, ThisBackground, ThisPage, Self, Target, ThisWindow = 6 };

// The passes before code is generated, in this order.
struct Pass {
    enum Kind : uint8_t {
        Scan,     // declares names that nobody declared, asks for It and other slots
        Resolve,  // binds names; a node may answer another one that takes its place
        Check,    // types, and slots of the nodes themselves
    };

    Kind kind;
    CompileUnit& unit;
    mutable int depth = 0;  // of the expression at hand

    bool checks() const { return kind == Check; }
};

enum class Use : bool { Read, Store };

enum class NodeClass : uint8_t {
    // Statements
    Handler,
    Plain,
    Command,
    Assign,
    Jump,
    Get,
    Send,
    Clear,
    Select,
    Insert,
    Forward,
    Pop,
    Draw,
    Sort,
    ArrayDecl,
    If,
    Loop,
    Step,
    Conditions,
    When,
    Spooler,
    In,
    Prefixed,
    LinkDll,
    DllFunction,
    WindowMessage,
    // Expressions
    Pair,
    List,
    SortKey,
    Operator,
    Logical,
    Call,
    Object,
    Range,
    ImplicitObject,
    Literal,
    Kept,
    // ... that name a place: see Reference
    Variable,
    SystemProperty,
    Property,
    Contents,
    UserProperty,
    Special,
    Element,
};

struct Node {
    Span source;    // length 0: made by the compiler
    uint16_t kind;  // see above; 0 also where the class has no kinds
    const NodeClass is;

protected:
    Node(NodeClass is, Span source, uint16_t kind) : source(source), kind(kind), is(is) {}
};

// The node as one of class T, or null.
template<class T> T* as(Node* node) { return node && node->is == T::nodeClass ? static_cast<T*>(node) : nullptr; }
template<class T> const T* as(const Node* node)
{
    return node && node->is == T::nodeClass ? static_cast<const T*>(node) : nullptr;
}

// --- Expressions

struct RangeExpression;

struct Expression : Node {
    int16_t type = type::Void;       // of the value; Check finds it
    int16_t delivered = type::Void;  // of what its chunks leave of it
    int16_t requested = type::Void;  // asked for by the node around it
    bool chunksDone = false;         // that one takes the chunks itself
    Expression* sibling = nullptr;   // next one of the same list
    Expression* operands = nullptr;
    RangeExpression* chunks = nullptr;  // parts of the text, in the order in which they are taken

    // Runs the pass on the operands, the chunks and the node, and answers the node
    // that stands there from now on.
    Expression* visit(const Pass& pass, int expected, Use use = Use::Read);

    // Leaves the value on the stack, as `requested`.
    virtual void generate(EmitContext& emitter) = 0;
    // Does what evaluation does besides, and leaves nothing.
    virtual void generateDiscard(EmitContext& emitter);

    // Of the value before its chunks are taken.
    int produced() const { return chunks ? -type::String : requested; }
    unsigned operandCount() const { return count(operands); }
    static unsigned count(const Expression* list)
    {
        unsigned n = 0;
        for (; list; list = list->sibling)
            n++;
        return n;
    }

    bool isReference() const { return is >= NodeClass::Variable; }
    bool isVariable() const { return is == NodeClass::Variable; }
    bool isUserProperty() const { return is == NodeClass::UserProperty; }
    bool isLogical() const { return is == NodeClass::Logical; }
    bool isImplicitObject() const { return is == NodeClass::ImplicitObject; }
    bool isConstant() const { return is == NodeClass::Literal && !chunks; }
    bool isCommandWindowRef() const { return is == NodeClass::Special && kind == kind::CommandWindow; }
    // Texts that live in an object: their chunks keep the text's attributes. The
    // selection is one that is found without naming the object.
    bool isTextValue() const { return is == NodeClass::Contents || isSelectedText(); }
    bool isSelectedText() const;
    // Known to be a whole number.
    bool isIntegral() const;

    // For calls of routines, see routinecode.h.
    static constexpr bool isExpression() { return true; }
    Expression* next() const { return sibling; }
    int valueType() const { return type; }
    void emitConstant(EmitContext& emitter, int as);  // of a constant

protected:
    // The node widens itself over its operands.
    Expression(NodeClass is, Span source, Expression* operands = nullptr, uint16_t kind = 0);

private:
    virtual void visitOperands(const Pass&) {}
    virtual void scan(CompileUnit&, int /*expected*/, Use) {}
    virtual Expression* resolve(CompileUnit&) { return this; }
    virtual void check(CompileUnit& unit, Use use) = 0;  // finds `type`
};

struct PairExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Pair;

    Expression* first;
    Expression* second;

    PairExpression(Span source, Expression* x, Expression* y) : Expression(nodeClass, source), first(x), second(y) {}
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    Expression* resolve(CompileUnit&) override;
    void check(CompileUnit&, Use) override { type = -type::Point; }
};

struct ListExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::List;

    ListExpression(Span source, Expression* items) : Expression(nodeClass, source, items) {}
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override { type = type::Stack; }
};

// Only the statement that sorts generates it.
struct SortKeyExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::SortKey;

    uint16_t order;      // 0 ascending, 1 descending
    uint16_t valueKind;  // 0 text, 2 number, 4 name, 6 date
    Expression* key;     // null: the page's own

    SortKeyExpression(Span source, uint16_t order, uint16_t valueKind, Expression* key)
        : Expression(nodeClass, source), order(order), valueKind(valueKind), key(key)
    {
    }
    void generate(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override { type = -type::String; }
};

struct OperatorExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Operator;

    const Cfun& routine;
    bool comparesEmpty = false;  // one side is an empty constant: is the other empty?

    OperatorExpression(Span source, const Cfun& routine, Expression* operands)
        : Expression(nodeClass, source, operands), routine(routine)
    {
    }
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void scan(CompileUnit&, int, Use) override;
    Expression* resolve(CompileUnit&) override;
    void check(CompileUnit&, Use) override { type = routine.result; }
};

// And, or, not. With a target given by the node around it, it jumps there instead
// of leaving a value.
struct LogicalExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Logical;

    CodeLabel* whenTrue = nullptr;
    CodeLabel* whenFalse = nullptr;

    LogicalExpression(Span source, uint16_t kind, Expression* operands) : Expression(nodeClass, source, operands, kind)
    {
    }
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override { type = -type::Bool; }
};

// Of a built-in function. Arguments that the script leaves out are there already,
// but for those that `emitArgs` fills in.
struct CallExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Call;

    const Cfun& routine;

    CallExpression(Span source, const Cfun& routine, Expression* arguments)
        : Expression(nodeClass, source, arguments), routine(routine)
    {
    }
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void scan(CompileUnit&, int, Use) override;
    void check(CompileUnit&, Use) override;
};

enum class Selector : uint16_t { Ordinal, NameOrNumber, Relative, Id };

struct ObjectSelector {
    Selector by = Selector::NameOrNumber;
    uint16_t number = 0;  // Ordinal, Relative: 65535 last, 65534 any, 65533 middle, 65532 next, 65531 previous
    Expression* expression = nullptr;  // the others
};

struct ObjectExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Object;

    uint16_t objectClass;  // 1 book, 4 background, 5 page, ...; a resource's type
    ObjectSelector selector;
    Expression* container;     // null: the book or page at hand
    bool byReference = false;  // asked whether it exists: isObject

    ObjectExpression(Span source, uint16_t kind, uint16_t objectClass, const ObjectSelector& selector,
                     Expression* container)
        : Expression(nodeClass, source, nullptr, kind),
          objectClass(objectClass),
          selector(selector),
          container(container)
    {
    }
    void generate(EmitContext&) override;
    void generateDiscard(EmitContext&) override;

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override { type = type::PropObject; }
};

// Characters, words, items or lines of the text that has it among its chunks.
// That one generates it.
struct RangeExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Range;

    Expression* from;  // null: `index` counts
    Expression* to;    // null: a single one
    uint16_t index;    // 65535 last, 65534 any, 65533 middle

    RangeExpression(Span source, uint16_t kind, Expression* from, Expression* to, uint16_t index)
        : Expression(nodeClass, source, nullptr, kind), from(from), to(to), index(index)
    {
    }
    RangeExpression* nextChunk() const { return static_cast<RangeExpression*>(sibling); }
    void generate(EmitContext&) override {}

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override { type = type::String; }
};

struct ImplicitObjectExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::ImplicitObject;

    Implicit which;

    ImplicitObjectExpression(Span source, Implicit which) : Expression(nodeClass, source), which(which) {}
    void generate(EmitContext&) override;

private:
    void scan(CompileUnit&, int, Use) override;
    void check(CompileUnit&, Use) override { type = type::PropObject; }
};

struct LiteralExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Literal;

    Literal literal;

    explicit LiteralExpression(const Literal& literal) : Expression(nodeClass, literal.source), literal(literal) {}
    void generate(EmitContext&) override;

private:
    void check(CompileUnit&, Use) override;
};

// A value that was found before its turn.
struct KeptExpression final : Expression {
    static constexpr NodeClass nodeClass = NodeClass::Kept;

    explicit KeptExpression(int type) : Expression(nodeClass, {}) { requested = int16_t(type); }
    void generate(EmitContext&) override;

private:
    void check(CompileUnit&, Use) override {}
};

// --- References: what a script can read and write

// A place is read by `generate`. Writing takes three steps, with the value between them:
//     target->emitContainer(emitter);  // finds the place; for a part of its text `generate`, which reads the whole
//     value->generate(emitter);
//     store(emitter, *target, ...);    // puts the part into the whole, and ends with emitSet
// A statement that needs the old value as well sets `alsoRead` first.
struct Reference : Expression {
    Use use = Use::Read;
    bool alsoRead = false;  // the statement that writes it reads it first
    bool modified = false;  // ... and leaves room for a number above what it needs to write it
    int16_t declaredType = type::Void;

    int storedType() const { return declaredType == -type::String ? +type::String : declaredType; }
    bool isStoreTarget() const { return use == Use::Store; }
    bool mustBeReadFirst() const { return alsoRead || (chunks && isStoreTarget() && !isSelectedText()); }

    // What finds the place is pushed once, before the value is read and written.
    virtual void emitContainer(EmitContext&) {}
    virtual void emitGet(EmitContext& emitter, ResultUse result) = 0;
    virtual void emitSet(EmitContext& emitter, Store how) = 0;

    void generate(EmitContext& emitter) override;
    void generateDiscard(EmitContext& emitter) override;

protected:
    Reference(NodeClass is, Span source, int declaredType, Expression* operands = nullptr, uint16_t kind = 0)
        : Expression(is, source, operands, kind), declaredType(int16_t(declaredType))
    {
    }
    void scan(CompileUnit&, int, Use) override;
    void check(CompileUnit&, Use) override;
};

struct VariableNode final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::Variable;

    std::string_view name;
    VariableDescriptor* variable = nullptr;  // once it is bound
    bool literalAllowed = false;             // a name that nobody declared may stand for itself
    bool byReference = false;                // argument of a handler or user property
    bool isArgument = false;                 // pushed for a message: may be a whole array
    VariableReference entry;                 // in the list of the variable

    VariableNode(Span source, std::string_view name) : Reference(nodeClass, source, type::Void), name(name) {}

    VariableDescriptor* find(CompileUnit& unit);
    // One item and nothing else: of a list that is an element, without any text being made.
    bool namesItem() const;
    bool readsListItem() const;
    // Its variable got a type of its own.
    void setType(int type);

    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    void scan(CompileUnit&, int, Use) override;
    Expression* resolve(CompileUnit&) override;
    void check(CompileUnit&, Use) override;
};

struct SystemPropertyReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::SystemProperty;

    uint16_t number;
    const PropertyEnviron* environ;  // null: the number has none

    SystemPropertyReference(Span source, uint16_t number)
        : SystemPropertyReference(source, number, FindSysPropertyEnviron(number))
    {
    }
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    SystemPropertyReference(Span source, uint16_t number, const PropertyEnviron* environ)
        : Reference(nodeClass, source, environ ? environ->valueType : int16_t(type::Value)),
          number(number),
          environ(environ)
    {
    }
    void scan(CompileUnit&, int, Use) override;
};

struct PropertyReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::Property;

    uint16_t property;
    const PropertyEnviron* environ;  // null: the number has none
    Expression* object;

    PropertyReference(Span source, uint16_t property, Expression* object)
        : PropertyReference(source, property, FindPropertyEnviron(property), object)
    {
    }
    // Font and paragraph of a part of a text.
    bool isTextAttribute() const;

    void emitContainer(EmitContext&) override;
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    PropertyReference(Span source, uint16_t property, const PropertyEnviron* environ, Expression* object)
        : Reference(nodeClass, source, environ ? environ->valueType : int16_t(type::Value)),
          property(property),
          environ(environ),
          object(object)
    {
    }
    void visitOperands(const Pass&) override;
    void scan(CompileUnit&, int, Use) override;
};

// The text of an object: property 16430.
struct ContentsReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::Contents;

    Expression* object;

    ContentsReference(Span source, Expression* object) : Reference(nodeClass, source, -type::String), object(object) {}
    void emitContainer(EmitContext&) override;
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    void visitOperands(const Pass&) override;
    void scan(CompileUnit&, int, Use) override;
};

// A property that a handler of the object serves; its operands are the arguments.
struct UserPropertyReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::UserProperty;

    std::string_view name;
    Expression* object;

    UserPropertyReference(Span source, std::string_view name, Expression* arguments, Expression* object)
        : Reference(nodeClass, source, type::Value, arguments), name(name), object(object)
    {
    }
    void emitContainer(EmitContext&) override;
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    void visitOperands(const Pass&) override;
    void scan(CompileUnit&, int, Use) override;
    void check(CompileUnit&, Use) override;
};

// It and the command window.
struct SpecialReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::Special;

    SpecialReference(Span source, uint16_t kind)
        : Reference(nodeClass, source, kind == kind::It ? +type::Value : -type::String, nullptr, kind)
    {
    }
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    void scan(CompileUnit&, int, Use) override;
};

// Of an array; its operands are the indexes.
struct ElementReference final : Reference {
    static constexpr NodeClass nodeClass = NodeClass::Element;

    VariableDescriptor& variable;  // of the array
    Expression* array;

    ElementReference(Span source, VariableDescriptor& variable, Expression* array, Expression* indexes)
        : Reference(nodeClass, source, variable.elementType, indexes), variable(variable), array(array)
    {
    }
    void emitContainer(EmitContext&) override;
    void emitGet(EmitContext&, ResultUse) override;
    void emitSet(EmitContext&, Store) override;

private:
    void visitOperands(const Pass&) override;
    void check(CompileUnit&, Use) override;
};

// --- Statements

struct Statement : Node {
    Statement* following = nullptr;  // next one of the same list
    Expression* operands = nullptr;

    // Runs the pass on what belongs to the statement and on itself. True: every way
    // through it ends with a return.
    virtual bool visit(const Pass& pass) = 0;
    virtual void generate(EmitContext& emitter) = 0;

    // For calls of routines, see routinecode.h.
    static constexpr bool isExpression() { return false; }
    static constexpr int valueType() { return type::Void; }

protected:
    Statement(NodeClass is, Span source, Expression* operands = nullptr, uint16_t kind = 0)
        : Node(is, source, kind), operands(operands)
    {
    }
};

// True: one of the statements always returns.
bool visitStatements(Statement* list, const Pass& pass);
void generateStatements(Statement* list, EmitContext& emitter);

// Calls a routine. CommandStatement keeps the result in It.
struct PlainStatement : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Plain;

    const Cfun& routine;

    PlainStatement(Span source, Routine routine, Expression* operands, NodeClass is = nodeClass)
        : Statement(is, source, operands), routine(getCfun(routine))
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct CommandStatement final : PlainStatement {
    static constexpr NodeClass nodeClass = NodeClass::Command;

    CommandStatement(Span source, Routine routine, Expression* operands)
        : PlainStatement(source, routine, operands, nodeClass)
    {
    }
    void generate(EmitContext&) override;
};

// Put, increment, decrement, push onto, pop into, format. What the target holds is
// combined with the value by a routine, except for "put".
struct AssignStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Assign;

    uint16_t modifier;  // 0 into, 1 before, 2 after
    Reference* target;
    Expression* value;                 // may be null
    Expression* third;                 // of "format": may be null
    int16_t valueWanted = type::Void;  // asked of the value; 0: as the target wants it
    int16_t readType = type::Void;     // asked of the target; 0: it isn't read
    int16_t storeType = type::Void;    // of the value to store
    bool valueComesFirst = false;      // it asks scripts, which may change the target

    AssignStatement(Span source, uint16_t kind, Reference* target, Expression* value, uint16_t modifier = 0,
                    Expression* third = nullptr);

    // Writes a part of a text.
    bool isChunkStore() const { return target->chunks || modifier; }
    bool isPlainPut() const { return kind == kind::Put && !isChunkStore(); }
    bool modifiesChunk() const { return isChunkStore() && kind != kind::Put && kind != kind::Pop; }

    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct JumpStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Jump;

    Expression* value;  // to return, or the variable of the loop meant; may be null

    JumpStatement(Span source, uint16_t kind, Expression* value = nullptr)
        : Statement(nodeClass, source, nullptr, kind), value(value)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct GetStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Get;

    GetStatement(Span source, Expression* value) : Statement(nodeClass, source, value) {}
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// The operands are the arguments.
struct SendStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Send;

    Expression* message;  // a word, unless the name is computed
    bool computed;
    Expression* target;  // may be null, like the others
    Expression* window;
    Expression* when;  // only its words count

    SendStatement(Span source, uint16_t kind, Expression* message, bool computed, Expression* arguments,
                  Expression* target, Expression* window, Expression* when)
        : Statement(nodeClass, source, arguments, kind),
          message(message),
          computed(computed),
          target(target),
          window(window),
          when(when)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct ClearStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Clear;

    ClearStatement(Span source, Expression* what) : Statement(nodeClass, source, what) {}
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct SelectStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Select;

    const Cfun& routine;
    bool replaces;  // what was selected before

    SelectStatement(Span source, Routine routine, bool replaces, Expression* operands)
        : Statement(nodeClass, source, operands), routine(getCfun(routine)), replaces(replaces)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct InsertStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Insert;

    uint16_t position;  // 0 into, 1 before, 2 after
    Reference* destination;
    Expression* inserted;

    InsertStatement(Span source, uint16_t position, Reference* destination, Expression* inserted)
        : Statement(nodeClass, source), position(position), destination(destination), inserted(inserted)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// The running message, with its arguments.
struct ForwardStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Forward;

    ForwardStatement(Span source, uint16_t kind) : Statement(nodeClass, source, nullptr, kind) {}
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct PopStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Pop;

    uint16_t position;  // 0 into, 1 before, 2 after
    Reference* stack;
    Reference* target;

    PopStatement(Span source, uint16_t position, Reference* stack, Reference* target)
        : Statement(nodeClass, source), position(position), stack(stack), target(target)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// The operands are the points.
struct DrawStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Draw;

    uint16_t shape;  // object class
    uint16_t keys;   // 521 shift, 339 ctrl, 633 both, 0 none

    DrawStatement(Span source, uint16_t shape, uint16_t keys, Expression* points)
        : Statement(nodeClass, source, points), shape(shape), keys(keys)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// The operands are the keys, SortKeyExpression all.
struct SortStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::Sort;

    Expression* first;  // pages; null: from the first one
    Expression* last;   // null: to the last one
    int slots[5] = {};  // 4 bytes each, before `rebase`

    SortStatement(Span source, Expression* first, Expression* last, Expression* keys)
        : Statement(nodeClass, source, keys), first(first), last(last)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// At the beginning of a handler: makes an array, or gives a parameter its type. The
// operands are the bounds, which may be missing.
struct ArrayDeclStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::ArrayDecl;

    VariableDescriptor& variable;
    bool byReference;  // the array of the caller itself

    ArrayDeclStatement(VariableDescriptor& variable, Expression* dimensions, bool byReference)
        : Statement(nodeClass, variable.source, dimensions), variable(variable), byReference(byReference)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// --- Blocks

struct BlockStatement;

struct BlockScope : Scope {
    BlockStatement* block = nullptr;
};

struct BlockStatement : Statement {
    BlockScope scope;
    Statement* body;
    Span end;  // its closing line

protected:
    BlockStatement(NodeClass is, Span source, Scope::Kind scopeKind, Statement* body, Span end, uint16_t kind = 0)
        : Statement(is, source, nullptr, kind), body(body), end(end)
    {
        scope.kind = scopeKind;
        scope.block = this;
    }
    bool visitBody(const Pass& pass);  // inside the scope
    void generateBody(EmitContext& emitter);
};

// One that answers a value may still come to its end without a "return": the body
// of a loop can be skipped.
struct HandlerNode final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Handler;

    std::string_view name;

    HandlerNode(Span header, uint16_t kind, std::string_view name)
        : BlockStatement(nodeClass, header, Scope::Kind::Handler, nullptr, {}, kind), name(name)
    {
    }
    bool isNotify() const { return kind >= kind::NotifyBefore; }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct IfStatement final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::If;

    Expression* condition;
    Statement* otherwise;  // null: no "else", or an empty one
    Span elseWord;         // length 0: there is none

    IfStatement(Span source, Expression* condition, Statement* then, Statement* otherwise, Span elseWord, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::If, then, end),
          condition(condition),
          otherwise(otherwise),
          elseWord(elseWord)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// While and do.
struct LoopStatement final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Loop;

    Expression* condition;

    LoopStatement(Span source, Scope::Kind kind, Expression* condition, Statement* body, Span end)
        : BlockStatement(nodeClass, source, kind, body, end), condition(condition)
    {
        scope.isLoop = true;
    }
    bool isWhile() const { return scope.kind == Scope::Kind::While; }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct StepStatement final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Step;

    VariableNode* variable;
    Expression* from;
    Expression* to;
    Expression* by;  // null: 1
    // Before `rebase`. Real loops have 16 bytes for the first two, others 4.
    int toSlot = 0;
    int bySlot = 0;
    int directionSlot = 0;

    StepStatement(Span source, VariableNode* variable, Expression* from, Expression* to, Expression* by,
                  Statement* body, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::Step, body, end),
          variable(variable),
          from(from),
          to(to),
          by(by)
    {
        scope.isLoop = true;
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct WhenClause final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::When;

    Expression* condition;

    WhenClause(Span source, Expression* condition, Statement* body)
        : BlockStatement(nodeClass, source, Scope::Kind::When, body, {}), condition(condition)
    {
    }
    WhenClause* nextClause() const { return static_cast<WhenClause*>(following); }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// The body are the clauses.
struct ConditionsStatement final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Conditions;

    Statement* otherwise;  // may be null

    ConditionsStatement(Span source, Statement* clauses, Statement* otherwise, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::Conditions, clauses, end), otherwise(otherwise)
    {
    }
    WhenClause* clauses() const { return static_cast<WhenClause*>(body); }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct SpoolerBlock final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Spooler;

    SpoolerBlock(Span source, Statement* body, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::Spooler, body, end)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// Its scope keeps the slot for the window to go back to, before `rebase`.
struct InBlock final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::In;

    Expression* window;

    InBlock(Span source, Expression* window, Statement* body, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::In, body, end), window(window)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// Translates messages of a window; the body are the entries.
struct PrefixedBlock final : BlockStatement {
    static constexpr NodeClass nodeClass = NodeClass::Prefixed;

    Expression* argument;

    PrefixedBlock(Span source, Expression* argument, Statement* entries, Span end)
        : BlockStatement(nodeClass, source, Scope::Kind::Do, entries, end), argument(argument)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

struct WindowMessageStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::WindowMessage;

    uint16_t first, second;
    std::string_view handler;
    Expression* message;
    Expression* target;
    bool isProtected;

    WindowMessageStatement(Span source, uint16_t first, uint16_t second, std::string_view handler, Expression* message,
                           Expression* target, bool isProtected)
        : Statement(nodeClass, source),
          first(first),
          second(second),
          handler(handler),
          message(message),
          target(target),
          isProtected(isProtected)
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

// --- Functions of outside libraries

// Raises Syntax for an ordinal that is no number or a type that can't be returned,
// TooManyArguments for more than 31 parameters.
struct DllFunctionDecl final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::DllFunction;

    std::string_view name;        // in the library; the digits of an ordinal
    std::string_view alias = {};  // in the script, if that is another one
    bool byOrdinal;
    uint16_t ordinal = 0;
    uint16_t returnType;  // types are those of words.def
    std::span<const uint16_t> parameters;

    DllFunctionDecl(Compilation& compilation, Span source, uint16_t kind, Span name, Span other, uint16_t returnType,
                    std::span<const uint16_t> parameters);
    DllFunctionDecl* nextDeclaration() const { return static_cast<DllFunctionDecl*>(following); }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override {}  // LinkDllStatement does
};

struct LinkDllStatement final : Statement {
    static constexpr NodeClass nodeClass = NodeClass::LinkDll;

    Expression* library;
    DllFunctionDecl* declarations;  // may be null

    LinkDllStatement(Span source, Expression* library, Statement* declarations)
        : Statement(nodeClass, source), library(library), declarations(static_cast<DllFunctionDecl*>(declarations))
    {
    }
    bool visit(const Pass&) override;
    void generate(EmitContext&) override;
};

}
