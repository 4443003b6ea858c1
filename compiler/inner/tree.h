// Makes the syntax tree that the grammar asks for, and compiles each unit as soon
// as it is complete.
//
//     SyntaxTree tree(compilation);
//     Parser(compilation, tree, objects).parse();
//     compilation.handlers ...
#pragma once

#include "compiler/inner/nodes.h"

namespace compiler {

class SyntaxTree : public TreeBuilder {
public:
    explicit SyntaxTree(Compilation& compilation) : compilation_(compilation), arena_(compilation.arena) {}

    void beginHandler(Span header, uint16_t kind, Span name) override;
    void endHandler(Statements body, Span end) override;
    void beginStatements() override;
    void endStatements(Statements body) override;
    void beginExpression() override;
    void endExpression(Expression* root) override;

    void declare(const VariableDescriptor& variable, Expressions dimensions, Passing passing) override;
    const VariableDescriptor* findVariable(Span name) override;

    Expression* textLiteral(Span span, LiteralType type) override;
    Expression* integerLiteral(Span span, int32_t value) override;
    Expression* keywordLiteral(Span span, uint16_t value, uint16_t keywordClass) override;
    Expression* constantLiteral(Span span, int16_t constant) override;
    Expression* pairExpression(Span span, Expression* x, Expression* y) override;
    Expression* listExpression(Span span, Expressions items) override;
    Expression* sortKeyExpression(Span span, uint16_t order, uint16_t type, Expression* key) override;
    Expression* operatorExpression(Span span, uint16_t kind, Expressions operands) override;
    Expression* logicalExpression(Span span, uint16_t kind, Expressions operands) override;
    Expression* callExpression(Span span, Routine function, Expressions arguments) override;
    Expression* objectExpression(Span span, uint16_t kind, uint16_t objectClass, const ObjectSelector& selector,
                                 Expression* container) override;
    Expression* implicitObjectExpression(Span span, Implicit which) override;
    Expression* rangeExpression(Span span, uint16_t kind, Expression* from, Expression* to, uint16_t index) override;
    void appendChunk(Expression* text, Expression* chunk) override;

    Expression* variableReference(Span name) override;
    Expression* systemPropertyReference(Span span, uint16_t number) override;
    Expression* propertyReference(Span span, uint16_t property, Expression* object) override;
    Expression* contentsReference(Span span, Expression* object) override;
    Expression* userPropertyReference(Span span, Span name, Expressions arguments, Expression* object) override;
    Expression* specialReference(Span span, uint16_t kind) override;
    Expression* elementReference(Span span, Expression* array, Expressions indexes) override;

    Statement* statement(Span span, uint16_t kind, Expressions operands) override;
    Statement* commandStatement(Span span, uint16_t kind, Expressions operands) override;
    Statement* assignStatement(Span span, uint16_t kind, uint16_t modifier, Expression* target, Expression* source,
                               Expression* third) override;
    Statement* jumpStatement(Span span, uint16_t kind, Expression* value) override;
    Statement* getStatement(Span span, Expression* value) override;
    Statement* sendStatement(Span span, uint16_t kind, const Message& message) override;
    Statement* clearStatement(Span span, Expression* what) override;
    Statement* selectStatement(Span span, uint16_t kind, bool flag, Expressions operands) override;
    Statement* insertStatement(Span span, uint16_t position, Expression* destination, Expression* inserted) override;
    Statement* forwardStatement(Span span, uint16_t kind) override;
    Statement* popStatement(Span span, uint16_t position, Expression* stack, Expression* target) override;
    Statement* drawStatement(Span span, uint16_t shape, uint16_t keys, Expressions points) override;
    Statement* sortStatement(Span span, Expression* first, Expression* last, Expressions keys) override;

    Statement* ifStatement(Span span, Expression* condition, Statements then, Statements otherwise, Span elseWord,
                           Span end) override;
    Statement* whileStatement(Span span, Expression* condition, Statements body, Span end) override;
    Statement* doStatement(Span span, Statements body, Expression* until, Span end) override;
    Statement* stepStatement(Span span, Span variable, Expression* from, Expression* to, Expression* by,
                             Statements body, Span end) override;
    Statement* conditionsStatement(Span span, Statements clauses, Statements otherwise, Span end) override;
    Statement* whenClause(Span span, Expression* condition, Statements body) override;
    Statement* spoolerBlock(Span span, Statements body, Span end) override;
    Statement* inBlock(Span span, Expression* object, Statements body, Span end) override;
    Statement* prefixedBlock(Span span, Expression* argument, Statements entries, Span end) override;
    Statement* windowMessageStatement(Span span, uint16_t first, uint16_t second, Span handler, Expression* message,
                                      Expression* target, bool isProtected) override;
    Statement* linkDllStatement(Span span, Expression* library, Statements declarations, Span end) override;
    Statement* dllFunctionDecl(Span span, uint16_t kind, Span name, Span other, uint16_t returnType,
                               std::span<const uint16_t> parameters) override;

protected:
    // The unit's tree is complete and checked, its variables have their types and
    // slots. Code is generated next.
    virtual void checked(CompileUnit&, Statement* /*body*/, Expression* /*value*/) {}

private:
    template<class T, class... Arguments> T* make(Arguments&&... arguments)
    {
        return new (arena_.allocate(sizeof(T))) T(std::forward<Arguments>(arguments)...);
    }
    void wrap(Statement* body);
    void finish(Statement* body, Expression* value, Span source);

    Compilation& compilation_;
    Arena& arena_;
};

// Gives a type to each local that was declared without one or not at all, and tells
// it to the nodes that use the variable.
void inferTypes(CompileUnit& unit);

}
