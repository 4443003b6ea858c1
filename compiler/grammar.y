// The grammar of scripts, and what each construct is in the syntax tree.
//
// Words in quotes are those of tokens.def; a word or sign with several spellings
// stands here with one of them.
//
// Nearly every word is a keyword only where this grammar can take it: the scanner and
// the token mapper ask `yyexpect`, at the end.
//
// The grammar leaves some choices open. The declarations below settle those of
// operators; everywhere else the parser goes on reading instead of closing what it
// has, which is right for all of them.
//
// Some empty rules tell the scanner how to read the next word. They work because
// nothing else can stand in their place, so the parser takes them before it asks
// for that word.

%define api.pure full
%define api.push-pull push
%define api.token.raw
%define api.value.type {compiler::Symbol}
%parse-param {compiler::Parser& p}
%token-table

%code requires {
#include "compiler/inner/parser.h"
}

%code {
#include "base/tables/objectclass.h"
#include "compiler/inner/numbers.h"
#include "compiler/inner/tokens.h"
#include "compiler/inner/vocabulary.h"

#include <array>
#include <cassert>
#include <cstdio>
#include <cstring>
#include <stdexcept>

using namespace compiler;
using enum Routine;

// As many entries as a script may need: deeper nesting is refused.
#define YYINITDEPTH 151
#define YYMAXDEPTH YYINITDEPTH

static void yyerror(Parser& p, const char* message)
{
    // A syntax error first looks for a rule that tells more.
    if (std::strcmp(message, "syntax error") != 0)
        throw CompileError{Mistake::NestedTooDeeply, p.token.span};
}
}

%token END_OF_TEXT 0
%token EOL DLL_TYPE OBJECT_CLASS START_SCRIPT START_STATEMENTS START_EXPRESSION CONSTANT FORWARD_TO FUNCTION_NAME
%token IDENTIFIER NUMBER PROPERTY_NAME OR_CHOICE STRING SYSTEM_PROPERTY VAR_TYPE RESOURCE_TYPE
// No rule reads these words any more.
%token ANGLE "angle" CREATE_OBJECT "createautoobject" DIRECTION "direction" INSTEAD_OF "insteadof"
%token PROPERTIES "properties" SPEED "speed"

%left "or"
%left "and"
%left IS IS_NOT COMPARISON
%left "contains" IS_IN IS_NOT_IN
%left "&" "&&"
%left "+" "-"
%left "*" "/" "div" "mod"
%right "^"
%left "!|" "!^"
%left "!&"
%left "!<<" "!>>"
// Takes the shortest operand: signs in front, and all that ends in "of" something.
%precedence "of" OF_CONTAINER OF_CHUNK SHORTEST

%%

start:
  START_SCRIPT script_begin script
| START_STATEMENTS statements_begin statement_list      { p.tree.endStatements(p.statements($3)); }
| START_EXPRESSION expression_begin expression          { p.tree.endExpression($3.expression); }
;
script_begin: %empty        { p.assignable = false; };
statements_begin: %empty    { p.assignable = false; p.tree.beginStatements(); };
expression_begin: %empty    { p.assignable = false; p.tree.beginExpression(); };

script:
  %empty
| script EOL
| script handler_definition
;

// --- Handlers

handler_definition:
  handler_header statement_list "end" plain_name opt_identifier EOL     { p.endHandler($1.span, $2, $3.span, $5.span); }
;
// The symbol's span is that of the handler's name.
handler_header:
  "to" "handle" plain_name IDENTIFIER handle_begin opt_parameters EOL           { $$ = $4; }
| "notifybefore" plain_name IDENTIFIER notifybefore_begin opt_parameters EOL    { $$ = $3; }
| "notifyafter" plain_name IDENTIFIER notifyafter_begin opt_parameters EOL      { $$ = $3; }
| "to" "get" plain_name IDENTIFIER get_begin opt_parameters EOL                 { $$ = $4; }
| "to" "set" plain_name IDENTIFIER set_begin opt_parameters "to" value_mark parameter EOL { $$ = $4; }
;
handle_begin: %empty        { p.beginHandler($-3.span, kind::ToHandle, $0.span); };
notifybefore_begin: %empty  { p.beginHandler($-2.span, kind::NotifyBefore, $0.span); };
notifyafter_begin: %empty   { p.beginHandler($-2.span, kind::NotifyAfter, $0.span); };
get_begin: %empty           { p.beginHandler($-3.span, kind::ToGet, $0.span); };
set_begin: %empty           { p.beginHandler($-3.span, kind::ToSet, $0.span); };
value_mark: %empty          { p.newValue = true; };
// The next word is a name even if the language knows it.
plain_name: %empty          { p.tokens.nextIsName(); };
opt_identifier: %empty { $$ = {}; } | IDENTIFIER;

opt_parameters: %empty | parameter_list;
parameter_list: parameter | parameter_list "," parameter;
parameter:
  IDENTIFIER                                            { p.declareParameter($1.span, type::Value, {}); }
| VAR_TYPE                                              { p.declareParameter($1.span, type::Value, {}); }
| VAR_TYPE IDENTIFIER                                   { p.declareParameter($2.span, $1.number, {}); }
| IDENTIFIER dimensions by_reference {
    p.declareParameter($1.span, type::Value, {$2, false, $3.number != 0});
  }
| "fixed" IDENTIFIER dimensions by_reference {
    p.declareParameter($2.span, type::Value, {$3, true, $4.number != 0});
  }
| "dynamic" IDENTIFIER dynamic_dimensions by_reference {
    p.declareParameter($2.span, type::Value, {$3, false, $4.number != 0});
  }
| VAR_TYPE IDENTIFIER dimensions by_reference {
    p.declareParameter($2.span, $1.number, {$3, false, $4.number != 0});
  }
| VAR_TYPE "fixed" IDENTIFIER dimensions by_reference {
    p.declareParameter($3.span, $1.number, {$4, true, $5.number != 0});
  }
| VAR_TYPE "dynamic" IDENTIFIER dynamic_dimensions by_reference {
    p.declareParameter($3.span, $1.number, {$4, false, $5.number != 0});
  }
;
by_reference: %empty { $$ = {}; } | "by" "reference" { $$.number = 1; };

// The number counts the dimensions; their bounds, if there are any, lie on the
// parser's list.
dimensions: bounded_dimensions | dynamic_dimensions;
bounded_dimensions:
  "[" expression_list "]" {
    $$.number = p.checkDimensions($2.number, $1.span); $$.bounded = true;
  }
| bounded_dimensions "[" expression_list "]"    { $$.number = p.checkDimensions($1.number + $3.number, $2.span); }
;
dynamic_dimensions:
  "[" commas "]"                        { $$.number = p.checkDimensions($2.number, $1.span); $$.bounded = false; }
| dynamic_dimensions "[" commas "]"     { $$.number = p.checkDimensions($1.number + $3.number, $2.span); }
;
commas: %empty { $$ = {}; $$.number = 1; } | commas "," { $$.number++; };

declaration: storage variable_list;
storage:
  local_or_system variables {
    p.storage = $1.number ? Storage::System : Storage::Local; p.declaredType = 0;
  }
| local_or_system VAR_TYPE variables {
    p.storage = $1.number ? Storage::System : Storage::Local; p.declaredType = $2.number;
  }
;
local_or_system: "local" { $$.number = 0; } | "system" { $$.number = 1; };
variables: %empty | "variable" | "variables";
variable_list: variable | variable_list "," variable;
variable:
  IDENTIFIER                                { p.declareVariable($1.span, {}); }
| IDENTIFIER dimensions                     { p.declareVariable($1.span, {$2}); }
| "fixed" IDENTIFIER dimensions             { p.declareVariable($2.span, {$3, true}); }
| "dynamic" IDENTIFIER dynamic_dimensions   { p.declareVariable($2.span, {$3}); }
;

// --- Statements. The number of a list counts its statements, which lie on the
// parser's list.

statement_list:
  %empty                            { $$ = {}; }
| statement_list EOL
| statement_list statement EOL      { $$.number += p.keep($2.statement); }
;
statement: block_statement | command | declaration { $$.statement = nullptr; };

block_statement:
  "if" expression opt_then EOL statement_list end_if {
    $$.statement = p.make<IfStatement>($1.span, $2.expression, p.statements($5), nullptr, Span{}, $6.span);
  }
| "if" expression opt_then EOL statement_list "else" EOL statement_list end_if {
    Statement* const otherwise = p.statements($8);
    $$.statement = p.make<IfStatement>($1.span, $2.expression, p.statements($5), otherwise, $6.span, $9.span);
  }
| "while" expression EOL statement_list end_while {
    $$.statement = p.make<LoopStatement>($1.span, Scope::Kind::While, $2.expression, p.statements($4), $5.span);
  }
| "do" EOL statement_list "until" expression {
    $$.statement = p.make<LoopStatement>($1.span, Scope::Kind::Do, $5.expression, p.statements($3), $4.span);
  }
| "step" counter "from" expression "to" expression opt_by EOL statement_list end_step {
    $$.statement = p.step($1, $2, $4, $6, $7, p.statements($9), $10.span);
  }
| "conditions" EOL blank_lines when_clauses end_conditions {
    $$.statement = p.make<ConditionsStatement>($1.span, p.statements($4), nullptr, $5.span);
  }
| "conditions" EOL blank_lines when_clauses "else" EOL statement_list end_conditions {
    Statement* const otherwise = p.statements($7);
    $$.statement = p.make<ConditionsStatement>($1.span, p.statements($4), otherwise, $8.span);
  }
| "start" "spooler" EOL statement_list end_spooler {
    $$.statement = p.make<SpoolerBlock>($1.span, p.statements($4), $5.span);
  }
| "in" expression EOL statement_list end_in {
    $$.statement = p.make<InBlock>($1.span, $2.expression, p.statements($4), $5.span);
  }
| "in" "context" "of" expression EOL statement_list end_in {
    $$.statement = p.make<InBlock>($1.span, $4.expression, p.statements($6), $7.span);
  }
| "translatewindowmessage" for_window EOL window_messages end_translate {
    $$.statement = p.make<PrefixedBlock>($1.span, $2.expression, p.statements($4), $5.span);
  }
| "linkdll" expression EOL dll_on dll_declarations "end" dll_off opt_linkdll {
    $$.statement = p.make<LinkDllStatement>($1.span, $2.expression, p.statements($5));
  }
;
counter: IDENTIFIER { p.tokens.noteAssigned($1.span); $$ = $1; };
opt_then: %empty | "then";
opt_by: %empty { $$ = {}; } | "by" expression { $$ = $2; };
blank_lines: %empty | blank_lines EOL;
end_if: "end" | "end" "if"                              { $$.span = ExtendSpan($1.span, $2.span); };
end_while: "end" | "end" "while"                        { $$.span = ExtendSpan($1.span, $2.span); };
end_step: "end" | "end" "step"                          { $$.span = ExtendSpan($1.span, $2.span); };
end_conditions: "end" | "end" "conditions"              { $$.span = ExtendSpan($1.span, $2.span); };
end_spooler: "end" | "end" "spooler"                    { $$.span = ExtendSpan($1.span, $2.span); };
end_in: "end" | "end" "in"                              { $$.span = ExtendSpan($1.span, $2.span); };
end_translate: "end" | "end" "translatewindowmessage"   { $$.span = ExtendSpan($1.span, $2.span); };
opt_linkdll: %empty { $$ = {}; } | "linkdll";

when_clauses:
  %empty                                            { $$ = {}; }
| when_clauses "when" expression EOL statement_list {
    $$.number += p.keep(p.make<WhenClause>($2.span, $3.expression, p.statements($5)));
  }
;

window_messages:
  %empty { $$ = {}; }
| window_messages EOL
| window_messages window_message { $$.number += p.keep($2.statement); }
;
window_message:
  "on" expression "send" plain_name IDENTIFIER to_target opt_protected EOL {
    $$.statement = p.make<WindowMessageStatement>($1.span, 3, 10, p.text($5.span), $2.expression, $6.expression,
        $7.number != 0);
  }
| "on" expression "get" plain_name IDENTIFIER of_target "return" dll_on DLL_TYPE dll_off opt_protected EOL {
    $$.statement = p.make<WindowMessageStatement>($1.span, 3, $9.number, p.text($5.span), $2.expression, $6.expression,
        $11.number != 0);
  }
;
opt_protected: %empty { $$ = {}; } | "protected";
to_target: %empty { $$ = p.thisPage(); } | "to" expression { $$ = $2; };
of_target: %empty { $$ = p.thisPage(); } | "of" expression { $$ = $2; };
for_window: %empty { $$ = p.defaultWindow(); } | "for" expression { $$ = $2; };

dll_on: %empty      { p.tokens.readDllTypes(true); };
dll_off: %empty     { p.tokens.readDllTypes(false); };
dll_declarations:
  %empty                                    { $$ = {}; }
| dll_declarations EOL
| dll_declarations dll_declaration EOL      { $$.number += p.keep($2.statement); }
;
dll_declaration:
  DLL_TYPE plain_name IDENTIFIER dll_parameters {
    $$.statement = p.dllFunction($1, 0, $3.span, {});
  }
| DLL_TYPE plain_name IDENTIFIER COMPARISON plain_name IDENTIFIER dll_parameters {
    $$.statement = p.dllFunction($1, 1, $3.span, $6.span);
  }
| DLL_TYPE plain_name IDENTIFIER COMPARISON plain_name NUMBER dll_parameters {
    $$.statement = p.dllFunction($1, 2, $3.span, $6.span);
  }
;
dll_parameters: "(" ")" | "(" dll_types ")";
dll_types:
  DLL_TYPE                  { p.dllTypes.push_back(uint16_t($1.number)); }
| dll_types "," DLL_TYPE    { p.dllTypes.push_back(uint16_t($3.number)); }
;

// --- Commands

command:
  "importgraphic" expression                     { $$.statement = p.statement($1, ImportGraphic, {$2}); }
| "open" expression                             { $$.statement = p.statement($1, Open, {$2}); }
| "close" expression                            { $$.statement = p.statement($1, Close, {$2}); }
| "align" expression                            { $$.statement = p.statement($1, AlignSelection, {$2}); }
| "beep" expression                             { $$.statement = p.statement($1, Beep, {$2}); }
| "closefile" expression                        { $$.statement = p.statement($1, CloseFile, {$2}); }
| "createfile" expression                       { $$.statement = p.statement($1, CreateFile, {$2}); }
| "openfile" expression                         { $$.statement = p.statement($1, OpenFile, {$2}); }
| "execute" expression                          { $$.statement = p.statement($1, Execute, {$2}); }
| "seed" expression                             { $$.statement = p.statement($1, Seed, {$2}); }
| "unselect" expression                         { $$.statement = p.statement($1, Unselect, {$2}); }
| "activate" expression                         { $$.statement = p.statement($1, Activate, {$2}); }
| "remove" "script" "of" expression             { $$.statement = p.statement($1, RemoveScript, {$4}); }
| "edit" "script" "of" expression               { $$.statement = p.statement($1, EditScript, {$4}); }
| "respondremote" value                         { $$.statement = p.statement($1, RespondRemote, {$2}); }
| "pause" expression                            { $$.statement = p.statement($1, PauseTicks, {$2}); }
| "pause" expression "ticks"                    { $$.statement = p.statement($1, PauseTicks, {$2}); }
| "pause" expression "seconds"                  { $$.statement = p.statement($1, Pause, {$2}); }
| "run" expression flag_minimized               { $$.statement = p.statement($1, Run, {$2, $3}); }
| "InstallFontResource" expression flag_hidden  { $$.statement = p.statement($1, InstallFontResource, {$2, $3}); }
| "mmYield"                                     { $$.statement = p.statement($1, MediaYield, {}); }
| "go" opt_to expression                        { $$.statement = p.statement($1, Go, {$3}); }
| "go" opt_to expression "with" "password" expression   { $$.statement = p.statement($1, Go, {$3, $6}); }
| "drag" expression flag_silently               { $$.statement = p.statement($1, Drag, {$2, $3}); }
| "drag" expression "within" expression flag_silently   { $$.statement = p.statement($1, Drag, {$2, $5, $4}); }

  // Extensions, system books, libraries
| "add" "extension" opt_text                            { $$.statement = p.statement($1, AddExtension, {$3}); }
| "add" "extension" expression "to" expression          { $$.statement = p.statement($1, AddExtensionTo, {$3, $5}); }
| "remove" "extension" opt_text                         { $$.statement = p.statement($1, RemoveExtension, {$3}); }
| "remove" "extension" expression "from" expression     { $$.statement = p.statement($1, RemoveExtensionFrom, {$3, $5}); }
| "add" "sysbook" opt_text                              { $$.statement = p.statement($1, AddSysbook, {$3}); }
| "remove" "sysbook" opt_text                           { $$.statement = p.statement($1, RemoveSysbook, {$3}); }
| "unlinkdll" expression                                { $$.statement = p.statement($1, UnlinkLibrary, {$2}); }
| "unlinkdll" "function" expression "from" expression   { $$.statement = p.statement($1, UnlinkFunctions, {$3, $5}); }
| "store" stored_image                                  { $$.statement = p.statement($1, StoreImages, {$2}); }
| "remove" stored_image {
    $$.statement = p.statement($1, StoreImages, {$2, p.keyword(1, 128, $1.span)});
  }

  // Window messages
| "untranslatewindowmessage" expression for_window      { $$.statement = p.statement($1, UntranslateMessage, {$2, $3}); }
| "untranslatewindowmessage" expression "send" plain_name IDENTIFIER to_target for_window {
    $$.statement = p.statement($1, UntranslateMessage, {$2, $7, $6, p.number(1), p.word($5)});
  }
| "untranslatewindowmessage" expression "get" plain_name IDENTIFIER of_target for_window {
    $$.statement = p.statement($1, UntranslateMessage, {$2, $7, $6, p.number(0), p.word($5)});
  }
| "untranslateallwindowmessages"                        { $$.statement = p.statement($1, UntranslateAllMessages, {}); }
| "untranslateallwindowmessages" "for" expression       { $$.statement = p.statement($1, UntranslateAllMessages, {$3}); }

  // Other programs
| "closeremote" application topic                       { $$.statement = p.statement($1, CloseRemote, {$2, $3}); }
| "keepremote" application topic                        { $$.statement = p.statement($1, KeepRemote, {$2, $3}); }
| "executeremote" expression application topic          { $$.statement = p.statement($1, ExecuteRemote, {$2, $3, $4}); }
| "getremote" expression application topic              { $$.statement = p.command($1, GetRemote, {$2, $3, $4}); }
| "setremote" expression "to" expression application topic  { $$.statement = p.statement($1, SetRemote, {$2, $4, $5, $6}); }

  // Menus
| menuitem_action "menuitem" expression in_menu menu_level {
    $$.statement = p.statement($1, Routine($1.number), {$3, $4, $5});
  }
| "remove" "menuitem" expression in_menu menu_level {
    $$.statement = p.statement($1, RemoveMenuItem, {$3, $4, $5});
  }
| "add" "menuitem" expression alias "to" menu_list menu_position menu_level helptext {
    $$.statement = p.statement($1, AddMenuItem, {$3, $4, $6, $7, $8, $9});
  }
| "remove" "separator" expression "in" menu_list menu_level {
    $$.statement = p.statement($1, RemoveMenuSeparator, {$3, $5, $6});
  }
| "add" "menu" expression alias in_menu menu_position menu_level helptext {
    $$.statement = p.statement($1, AddMenu, {$3, $4, $5, $6, $7, $8});
  }
| "remove" "menu" expression in_menu menu_level         { $$.statement = p.statement($1, RemoveMenu, {$3, $4, $5}); }
| "enable" "menu" expression in_menu menu_level         { $$.statement = p.statement($1, EnableMenu, {$3, $4, $5}); }
| "disable" "menu" expression in_menu menu_level        { $$.statement = p.statement($1, DisableMenu, {$3, $4, $5}); }
| "restore" "menubar" menu_level                        { $$.statement = p.statement($1, RestoreMenuBar, {$3}); }
| "restore" "system"                                    { $$.statement = p.statement($1, RestoreSystem, {}); }

  // Dialogs
| "ask" expression                                      { $$.statement = p.command($1, Ask, {$2}); }
| "ask" expression "with" expression                    { $$.statement = p.command($1, Ask, {$2, $4}); }
| "ask" "password" expression                           { $$.statement = p.command($1, AskPassword, {$3}); }
| "request" expression                                  { $$.statement = p.command($1, Request, {$2}); }
| "request" expression "with" expression                { $$.statement = p.command($1, Request, {$2, $4}); }
| "request" expression "with" expression OR_CHOICE expression   { $$.statement = p.command($1, Request, {$2, $4, $6}); }
| "request" expression "with" expression OR_CHOICE expression OR_CHOICE expression {
    $$.statement = p.command($1, Request, {$2, $4, $6, $8});
  }

  // Ways out
| "continue"                        { $$.statement = p.make<JumpStatement>($1.span, kind::Continue); }
| "continue" "while"                { $$.statement = p.make<JumpStatement>($1.span, kind::ContinueWhile); }
| "continue" "do"                   { $$.statement = p.make<JumpStatement>($1.span, kind::ContinueDo); }
| "continue" "step" opt_variable {
    $$.statement = p.make<JumpStatement>($1.span, kind::ContinueStep, $3.expression);
  }
| "break" opt_variable              { $$.statement = p.make<JumpStatement>($1.span, kind::Break, $2.expression); }
| "break" "to" "system"             { $$.statement = p.make<JumpStatement>($1.span, kind::BreakSystem); }
| "break" "while"                   { $$.statement = p.make<JumpStatement>($1.span, kind::BreakWhile); }
| "break" "do"                      { $$.statement = p.make<JumpStatement>($1.span, kind::BreakDo); }
| "break" "conditions"              { $$.statement = p.make<JumpStatement>($1.span, kind::BreakConditions); }
| "break" "in"                      { $$.statement = p.make<JumpStatement>($1.span, kind::BreakIn); }
| "break" "step" opt_variable       { $$.statement = p.make<JumpStatement>($1.span, kind::BreakStep, $3.expression); }
| "return"                          { $$.statement = p.make<JumpStatement>($1.span, kind::Return); }
| "return" value                    { $$.statement = p.make<JumpStatement>($1.span, kind::Return, $2.expression); }

  // Values and where they go
| "get" value                       { $$.statement = p.make<GetStatement>($1.span, $2.expression); }
| "increment" reference opt_by      { $$.statement = p.assign($1, kind::Increment, $2, $3); }
| "decrement" reference opt_by      { $$.statement = p.assign($1, kind::Decrement, $2, $3); }
| "put" value {
    $$.statement = p.assign($1, kind::Put, p.special($1.span, kind::CommandWindow), $2);
  }
| "put" value place reference       { $$.statement = p.assign($1, kind::Put, $4, $2, $3); }
| reference "=" value               { $$.statement = p.assign($2, kind::Put, $1, $3); }
| "set" reference "to" value        { $$.statement = p.assign($1, kind::Put, $2, $4); }
| "push"                            { $$.statement = p.statement($1, PageHistoryPushValue, {p.thisPage()}); }
| "push" value                      { $$.statement = p.statement($1, PageHistoryPushValue, {$2}); }
| "push" "onto" reference           { $$.statement = p.assign($1, kind::Push, $3, p.thisPage()); }
| "push" value "onto" reference     { $$.statement = p.assign($1, kind::Push, $4, $2); }
| "pop"                             { $$.statement = p.command($1, PageHistoryPopValue, {}); }
| "pop" place reference             { $$.statement = p.assign($1, kind::Pop, $3, {}, $2); }
| "pop" reference {
    $$.statement = p.make<PopStatement>($1.span, 0, p.place($2), p.make<SpecialReference>($1.span, kind::It));
  }
| "pop" reference place reference   {
    $$.statement = p.make<PopStatement>($1.span, $3.number, p.place($2), p.place($4));
  }
| "format" format_type reference opt_as opt_from {
    $$.statement = p.assign($1, $2.number, $3, $4, {}, $5);
  }
| "insert" "graphic" expression place reference {
    $$.statement = p.make<InsertStatement>($1.span, $4.number, p.place($5), $3.expression);
  }
| "reset" reference                 { $$.statement = p.statement($1, Clear, {$2}); }
| "clear" reference                 { $$.statement = p.make<ClearStatement>($1.span, $2.expression); }
| "clear" class_object              { $$.statement = p.make<ClearStatement>($1.span, $2.expression); }
| "clear" "target" {
    $$.statement = p.make<ClearStatement>($1.span, p.implicitObject(Implicit::Target, $2.span).expression);
  }
| "clear" "self"                    { $$.statement = p.make<ClearStatement>($1.span, p.self($2.span).expression); }
| "fill" IDENTIFIER "with" expression {
    $$.statement = p.statement($1, FillWithValue, {p.arrayReference($2.span, 0), $4});
  }
| "fill" IDENTIFIER "with" expression "in" fill_order "order" {
    $$.statement = p.fill($1, $2.span, $4, $6);
  }

  // Drawing and the screen
| "draw" opt_article shape opt_tool points draw_keys {
    $$.statement = p.make<DrawStatement>($1.span, $3.number, $6.number, p.expressions($5));
  }
| "flip"                            { $$.statement = p.statement($1, Flip, {p.number(1)}); }
| "flip" expression opt_pages       { $$.statement = p.statement($1, Flip, {$2}); }
| "flip" "all" opt_pages            { $$.statement = p.statement($1, FlipAll, {}); }
| "fxdissolve" speed color          { $$.statement = p.statement($1, FxDissolve, {p.number($2.number + $3.number), $3}); }
| "fxwipe" direction speed color {
    $$.statement = p.statement($1, FxWipe, {p.number($2.number + $3.number + $4.number), $4});
  }
| "fxzoom" speed color opt_at {
    $$.statement = p.statement($1, FxZoom, {p.number($2.number + $3.number + $4.number),
        $3.expression ? $3 : p.thisPage(), $4});
  }
| "transition" expression opt_at {
    $$.statement = p.statement($1, Transition, {$2, p.number($3.number), p.thisPage(), $3.expression ? $3 : p.origin()});
  }
| "transition" expression opt_at "to" expression {
    $$.statement = p.statement($1, Transition, {$2, p.number($3.number + 12), $5, $3.expression ? $3 : p.origin()});
  }
| "hide"                            { $$.statement = p.statement($1, Hide, {p.selection()}); }
| "hide" expression {
    $$.statement = $2.isCommandWindow() ? p.statement($1, HideBar, {p.number(4)}) : p.statement($1, Hide, {$2});
  }
| "show" expression {
    $$.statement = $2.isCommandWindow() ? p.statement($1, ShowBar, {p.number(4)}) : p.statement($1, Show, {$2});
  }
| "hide" bar                        { $$.statement = p.statement($1, HideBar, {$2}); }
| "show" bar                        { $$.statement = p.statement($1, ShowBar, {$2}); }
| "show" expression "at" point      { $$.statement = p.statement($1, ShowAt, {$2, $4}); }
| "show" expression "as" window_style               { $$.statement = p.statement($1, ShowAs, {$2, $4, p.number(0)}); }
| "show" expression "as" window_style "at" point    { $$.statement = p.statement($1, ShowAs, {$2, $4, p.number(1), $6}); }
| "magnify"                         { $$.statement = p.statement($1, Magnify, {p.number(2)}); }
| "magnify" expression              { $$.statement = p.statement($1, Magnify, {$2}); }
| "magnify" "at" point              { $$.statement = p.statement($1, MagnifyAt, {p.number(2), $3}); }
| "magnify" expression "at" point   { $$.statement = p.statement($1, MagnifyAt, {$2, $4}); }
| "move" value "by" point           { $$.statement = p.statement($1, MoveBy, {$2, $4}); }
| "move" value "to" point           { $$.statement = p.statement($1, MoveTo, {$2, $4}); }
| "move" "by" point                 { $$.statement = p.statement($1, MoveBy, {p.self(), $3}); }
| "move" "to" point                 { $$.statement = p.statement($1, MoveTo, {p.self(), $3}); }
| "select" "all"                    { $$.statement = p.make<SelectStatement>($1.span, SelectAll, true, nullptr); }
| "select" "all" object_class_word {
    $$.statement = p.make<SelectStatement>($1.span, SelectAllOfKind, true, p.number($3.number).expression);
  }
| "select" "all" "from" point "to" point {
    $$.statement = p.make<SelectStatement>($1.span, SelectAllInside, true, p.of({$4, $6}));
  }
| "select" value                    { $$.statement = p.make<SelectStatement>($1.span, SelectObjects, true, $2.expression); }
| "extend" "select" value {
    $$.statement = p.make<SelectStatement>($1.span, SelectObjects, false, $3.expression);
  }

  // Books, pages, resources, files
| "export" expression "as" expression "using" expression    { $$.statement = p.statement($1, ExportText, {$2, $4, $6}); }
| "import" expression "as" expression "using" expression    { $$.statement = p.statement($1, ImportText, {$2, $4, $6}); }
| "import" expression               { $$.statement = p.statement($1, ImportBook, {$2}); }
| "import" "pages" expression "to" expression "of" expression {
    $$.statement = p.statement($1, ImportPages, {$3, $5, $7, p.number(1)});
  }
| "import" "pages" expression "to" expression "of" expression "without" "background" {
    $$.statement = p.statement($1, ImportPages, {$3, $5, $7, p.number(0)});
  }
| "import" RESOURCE_TYPE "resource" expression opt_as {
    $$.statement = p.statement($1, ImportResource, {p.number($2.number), $4, $5});
  }
| "export" "resource" expression "as" expression flag_optimize {
    $$.statement = p.statement($1, ExportResource, {$3, $5, $6});
  }
| "export" "graphic" "from" expression "to" expression opt_as flag_overwrite flag_optimize {
    $$.statement = p.statement($1, ExportGraphic, {$4, $8, $6, $7.expression ? $7 : p.null(), $9});
  }
| "replace" "resource" expression "with" "resource" expression {
    $$.statement = p.statement($1, ReplaceResourceByResource, {$3, $6});
  }
| "replace" "resource" expression "with" expression         { $$.statement = p.statement($1, ReplaceResource, {$3, $5}); }
| "copy" "resource" resource_name "to" expression           { $$.statement = p.statement($1, CopyResource, {$3, $5}); }
| "remove" "resource" resource_name                         { $$.statement = p.statement($1, RemoveResource, {$3}); }
| "edit" "resource" resource_name                           { $$.statement = p.statement($1, EditResource, {$3}); }
| "new" expression                  { $$.statement = p.command($1, NewObject, {$2}); }
| "new" RESOURCE_TYPE               { $$.statement = p.command($1, NewResource, {p.word($2)}); }
| "new" RESOURCE_TYPE "from" expression     { $$.statement = p.command($1, NewClip, {p.number($2.number), $4}); }
| "print"                           { $$.statement = p.statement($1, PrintPages, {p.number(1)}); }
| "print" "eject"                   { $$.statement = p.statement($1, PrintEject, {}); }
| "print" "all" opt_pages           { $$.statement = p.statement($1, PrintAll, {}); }
| "print" expression opt_pages      { $$.statement = p.statement($1, PrintPages, {$2}); }
| "readfile" expression "to" expression     { $$.statement = p.command($1, ReadFileTo, {$2, $4}); }
| "readfile" expression "for" expression    { $$.statement = p.command($1, ReadFileFor, {$2, $4}); }
| "seekfile" expression "for" expression "from" expression  { $$.statement = p.command($1, SeekFile, {$2, $4, $6}); }
| "writefile" expression "to" expression    { $$.statement = p.statement($1, WriteFile, {$2, $4}); }
| "save" "as" program expression "," expression     { $$.statement = p.statement($1, SaveAs, {$4, $6, $3}); }
| "save" "changes" "to" expression          { $$.statement = p.statement($1, Save, {$4}); }
| "sort"                            { $$.statement = p.sort($1, {}, {}, {}); }
| "sort" "by" sort_keys             { $$.statement = p.sort($1, {}, {}, $3); }
| "sort" "pages" expression "to" expression                 { $$.statement = p.sort($1, $3, $5, {}); }
| "sort" "pages" expression "to" expression "by" sort_keys  { $$.statement = p.sort($1, $3, $5, $7); }
| "search" "again"                  { $$.statement = p.statement($1, SearchAgain, {p.number(8), p.omitted()}); }
| "search" opt_page search_scope "for" expression by_case as_word locate {
    $$.statement = p.search($1, $2.number + $3.number + $6.number + $7.number, $8.number, p.omitted(), $5);
  }
| "search" opt_page "in" value "for" expression by_case as_word locate {
    $$.statement = p.search($1, $2.number + $7.number + $8.number + 4, $9.number, $4, $6);
  }

  // Media
| "mmOpen" expression wait notify           { $$.statement = p.statement($1, MediaOpen, {$2, $3, $4}); }
| "mmCue" expression wait notify            { $$.statement = p.statement($1, MediaCue, {$2, $3, $4}); }
| "mmHide" expression wait notify           { $$.statement = p.statement($1, MediaHide, {$2, $3, $4}); }
| media_action expression wait notify       { $$.statement = p.statement($1, Routine($1.number), {$2, $3, $4}); }
| media_action "all" wait notify            { $$.statement = p.statement($1, Routine($1.number), {p.omitted(), $3, $4}); }
| "mmSeek" expression "to" expression from_end wait notify {
    $$.statement = p.statement($1, MediaSeek, {$2, $6, $4, $5, $7});
  }
| "mmStep" expression back "by" expression wait notify {
    $$.statement = p.statement($1, MediaStep, {$2, $6, $5, $3, $7});
  }
| "mmPlay" expression media_from media_to media_in play_mode wait notify {
    $$.statement = p.statement($1, MediaPlay, {$2, $7, $3, $4, $5, $6, $8});
  }
| "mmShow" expression media_in wait notify  { $$.statement = p.statement($1, MediaShow, {$2, $4, $3, $5}); }

  // Messages
| "forward"                         { $$.statement = p.make<ForwardStatement>($1.span, kind::Forward); }
| FORWARD_TO "parent"               { $$.statement = p.make<ForwardStatement>($1.span, kind::ForwardParent); }
| FORWARD_TO "system"               { $$.statement = p.make<ForwardStatement>($1.span, kind::ForwardSystem); }
| "forward" message                 { $$.statement = p.send($1, kind::ForwardMessage, $2, {}, {}, {}); }
| "send" plain_name message                                 { $$.statement = p.send($1, kind::Send, $3, {}, {}, {}); }
| "send" plain_name message "in" expression                 { $$.statement = p.send($1, kind::Send, $3, {}, {}, $5); }
| "send" plain_name message "to" expression opt_in          { $$.statement = p.send($1, kind::Send, $3, $5, {}, $6); }
| "send" plain_name message "when" expression opt_in        { $$.statement = p.send($1, kind::Send, $3, {}, $5, $6); }
| "send" plain_name message "to" expression "when" expression opt_in {
    $$.statement = p.send($1, kind::Send, $3, $5, $7, $8);
  }
| "send" plain_name message "to" "system" {
    $$.statement = p.send($1, kind::SendSystem, $3, {}, {}, {});
  }
| "send" plain_name message "to" "system" expression {
    $$.statement = p.send($1, kind::SendSystem, $3, {}, {}, $6);
  }
| notify_word plain_name message opt_in                     { $$.statement = p.send($1, $1.number, $3, {}, {}, $4); }
| notify_word plain_name message "to" expression opt_in     { $$.statement = p.send($1, $1.number, $3, $5, {}, $6); }
;

menuitem_action:
  "enable"      { $$.number = numberOf(EnableMenuItem); }
| "activate"    { $$.number = numberOf(EnableMenuItem); }
| "disable"     { $$.number = numberOf(DisableMenuItem); }
| "deactivate"  { $$.number = numberOf(DisableMenuItem); }
| "check"       { $$.number = numberOf(CheckMenuItem); }
| "uncheck"     { $$.number = numberOf(UncheckMenuItem); }
;
media_action:
  "mmClose"     { $$.number = numberOf(MediaClose); }
| "mmStop"      { $$.number = numberOf(MediaStop); }
| "mmRewind"    { $$.number = numberOf(MediaRewind); }
| "mmPause"     { $$.number = numberOf(MediaPause); }
;
notify_word: "sendnotifybefore" | "sendnotifyafter";

// The arguments lie on the parser's list.
message:
  IDENTIFIER opt_arguments                  { $$ = $1; $$.number = $2.number; $$.expression = nullptr; }
| "(" expression ")" opt_arguments          { $$ = $2; $$.number = $4.number; }
;
opt_arguments: %empty { $$ = {}; } | expression_list;

value: expression_list { $$ = p.value($1); };
point:
  expression
| expression "," expression { $$ = p.node($1.span, p.make<PairExpression>($1.span, $1.expression, $3.expression)); }
;
expression_list:
  expression                        { p.keep($1.expression); $$.number = 1; }
| expression_list "," expression    { p.keep($3.expression); $$.number++; }
;

// Clauses that stand for a number
flag_minimized: %empty { $$ = p.number(0); } | "minimized" { $$ = p.number(1); };
flag_hidden: %empty { $$ = p.number(0); } | "hidden" { $$ = p.number(1); };
flag_silently: %empty { $$ = p.number(0); } | "silently" { $$ = p.number(1); };
flag_optimize: %empty { $$ = p.number(0); } | "optimizePalette" { $$ = p.number(1); };
flag_overwrite: %empty { $$ = p.number(0); } | "overwrite" { $$ = p.number(1); };
wait: %empty { $$ = p.number(0); } | "wait" { $$ = p.number(1); };
from_end: %empty { $$ = p.number(1); } | "from" "end" { $$ = p.number(0); };
back: %empty { $$ = p.number(1); } | "back" { $$ = p.number(0); };
play_mode:
  %empty { $$ = p.number(0); }
| "autoClose" { $$ = p.number(1); }
| "release" { $$ = p.number(2); }
| "hold" { $$ = p.number(3); }
;
program:
  %empty { $$ = p.number(0); }
| "exe" { $$ = p.number(1); }
| "exe16" { $$ = p.number(2); }
| "exe32" { $$ = p.number(3); }
;
bar: "menubar" { $$ = p.number(1); } | "scrollbar" { $$ = p.number(3); };
window_style: "notactive" { $$ = p.number(4); } | "modal" { $$ = p.number(2); };
menu_level: level { $$ = p.number($1.number); };
level:
  %empty { $$ = {}; }
| "at" "reader" { $$.number = 2; }
| "at" "author" { $$.number = 1; }
| "at" "both" { $$.number = 3; }
;
stored_image:
  "backgroundimage"     { $$ = p.keyword(1, 128, $1.span); }
| "pageimage"           { $$ = p.keyword(0, 128, $1.span); }
;

// Parts of a number
speed: %empty { $$ = {}; } | "slow" { $$.number = 1; } | "normal" { $$.number = 0; } | "fast" { $$.number = 2; };
color:
  %empty            { $$ = {}; }
| "to" "black"      { $$ = {}; }
| "to" "gray"       { $$ = {}; $$.number = 4; }
| "to" "white"      { $$ = {}; $$.number = 8; }
| "to" expression   { $$ = $2; $$.number = 12; }
;
direction:
  "top" { $$.number = 0; }
| "bottom" { $$.number = 16; }
| "left" { $$.number = 32; }
| "right" { $$.number = 48; }
;
opt_at: %empty { $$ = {}; } | "at" point { $$ = $2; $$.number = 64; };
opt_page: %empty { $$ = {}; } | "page" { $$.number = 16; };
search_scope:
  %empty { $$ = {}; $$.number = 64; }
| "records" { $$.number = 4; }
| "excluding" "background" { $$.number = 0; }
;
by_case: %empty { $$ = {}; } | "by" "case" { $$.number = 2; };
as_word: %empty { $$ = {}; } | "as" "word" { $$.number = 1; };
locate: %empty { $$ = {}; } | "locateonly" { $$.number = 32; };
place: "into" { $$.number = 0; } | "before" { $$.number = 1; } | "after" { $$.number = 2; };
format_type: %empty { $$ = {}; $$.number = kind::FormatNumber; } | "number" | "date" | "time";
draw_keys:
  %empty                        { $$ = {}; }
| "with" "shift"                { $$.number = 521; }
| "with" "ctrl"                 { $$.number = 339; }
| "with" "shift" "and" "ctrl"   { $$.number = 633; }
| "with" "ctrl" "and" "shift"   { $$.number = 633; }
;

// Clauses that stand for an expression
opt_as: %empty { $$ = {}; } | "as" expression { $$ = $2; };
opt_from: %empty { $$ = {}; } | "from" expression { $$ = $2; };
opt_in: %empty { $$ = {}; } | "in" expression { $$ = $2; };
notify: %empty { $$ = {}; } | "notify" expression { $$ = $2; };
opt_text: %empty { $$ = p.emptyText(); } | expression;
opt_variable: %empty { $$ = {}; } | IDENTIFIER { $$ = p.name($1.span); };
application: %empty { $$ = p.omitted(); } | "application" expression { $$ = $2; };
topic: %empty { $$ = p.omitted(); } | "topic" expression { $$ = $2; };
media_from: %empty { $$ = p.omitted(); } | "from" expression { $$ = $2; };
media_to: %empty { $$ = p.omitted(); } | "to" expression { $$ = $2; };
media_in: %empty { $$ = p.thisPage(); } | "in" expression { $$ = $2; };
alias: %empty { $$ = p.null(); } | "alias" expression { $$ = $2; };
helptext: %empty { $$ = p.null(); } | "with" "helptext" expression { $$ = $3; };
menu_position: %empty { $$ = p.number(0); } | "position" expression { $$ = $2; };
in_menu: %empty { $$ = {}; p.keep(p.null().expression); $$.number = 1; $$ = p.list($$); } | "in" menu_list { $$ = $2; };
menu_list: menu_path { $$ = p.list($1); };
menu_path:
  "menu" expression                     { p.keep($2.expression); $$.number = 1; }
| menu_path "in" "menu" expression      { p.keep($4.expression); $$.number++; }
;
resource_name: resource_name_on expression { p.resourceName = false; $$ = $2; };
resource_name_on: %empty { p.resourceName = true; };

opt_to: %empty | "to";
opt_pages: %empty | "pages";
opt_article: %empty | "with" | "a" | "an";
opt_tool: %empty | "tool";
shape: object_class_word;
object_class_word: OBJECT_CLASS | IDENTIFIER { $$.number = p.objectClass($1.span); };
points:
  "at" point                { p.keep($2.expression); $$.number = 1; }
| line_points
;
line_points:
  "from" point "to" point   { p.keep($2.expression); p.keep($4.expression); $$.number = 2; }
| line_points "to" point    { p.keep($3.expression); $$.number++; }
;

fill_order:
  "[" fill_item "]"             { p.keep($2.expression); $$.number = 1; }
| fill_order "[" fill_item "]"  { p.checkFillOrder($1.number, $3.span); p.keep($3.expression); $$.number++; }
;
fill_item: expression | fill_word { $$ = p.word($1); };
fill_word: "char" | "word" | "textline" | "item";

sort_keys:
  sort_key                  { p.keep($1.expression); $$.number = 1; }
| sort_keys "," sort_key    { p.keep($3.expression); $$.number++; }
;
sort_key: sort_order sort_type expression {
    $$.expression = p.make<SortKeyExpression>($1.span.length ? $1.span : $2.span, $1.number, $2.number, $3.expression);
};
sort_order: %empty { $$ = {}; } | "ascending" { $$.number = 0; } | "descending" { $$.number = 1; };
sort_type:
  "text" { $$.number = 0; }
| "number" { $$.number = 2; }
| "name" { $$.number = 4; }
| "date" { $$.number = 6; }
;

// --- Expressions

expression:
  simple_reference
| operation
| chunk OF_CHUNK expression     { p.addChunk($3, $1); $$ = $3; }
;
simple_reference: named_reference | element_access;

// What can be assigned. Some names mean something else there.
reference: assignable reference_core    { p.assignable = false; $$ = $2; };
assignable: %empty                      { p.assignable = true; };
reference_core:
  "(" reference_core ")"                { $$ = $2; }
| chunk OF_CHUNK reference              { p.addChunk($3, $1); $$ = $3; }
| simple_reference
| RESOURCE_TYPE                         { $$ = p.resourceVariable($1); }
| error                                 { throw CompileError{p.assignable ? Mistake::NotAssignable : Mistake::Syntax, p.token.span}; }
;

named_reference:
  "commandwindow"                   { $$ = p.special($1.span, kind::CommandWindow); }
| "it"                              { $$ = p.special($1.span, kind::It); }
| SYSTEM_PROPERTY {
    $$ = p.node($1.span, p.make<SystemPropertyReference>($1.span, $1.number));
  }
| PROPERTY_NAME                     { $$ = p.bareProperty($1); }
| "my" PROPERTY_NAME {
    $$ = p.property(ExtendSpan($1.span, $2.span), $2.number, p.self($1.span).expression);
  }
| PROPERTY_NAME "of" expression     { $$ = p.property($1.span, $1.number, $3.expression); }
| RESOURCE_TYPE "of" expression     { $$ = p.resourceProperty($1, $3.expression); }
| IDENTIFIER                        { $$ = p.variable($1.span); }
| IDENTIFIER "of" expression        { $$ = p.userProperty($1.span, $1.span, {}, $3); }
| IDENTIFIER subscripts "of" expression {
    $$ = p.userProperty(ExtendSpan($1.span, $2.span), $1.span, $2, $4);
  }
| IDENTIFIER "(" arguments ")" {
    $$ = p.userProperty(ExtendSpan($1.span, $4.span), $1.span, $3, p.self());
  }
| IDENTIFIER "(" arguments ")" "of" expression {
    $$ = p.userProperty(ExtendSpan($1.span, $4.span), $1.span, $3, $6);
  }
| "my" IDENTIFIER {
    $$ = p.userProperty(ExtendSpan($1.span, $2.span), $2.span, {}, p.self());
  }
| "my" IDENTIFIER "(" arguments ")" {
    $$ = p.userProperty(ExtendSpan($1.span, $5.span), $2.span, $4, p.self());
  }
;
arguments: %empty { $$ = {}; } | expression_list;

element_access: IDENTIFIER subscripts      { $$ = p.element($1.span, $2); };
// Spans reach to the last bracket.
subscripts:
  "[" expression_list "]"               { $$.number = $2.number; $$.span = ExtendSpan($1.span, $3.span); }
| subscripts "[" expression_list "]"    { $$.number += $3.number; $$.span = ExtendSpan($1.span, $4.span); }
;

chunk:
  ordinal chunk_word            { $$ = p.chunk(ExtendSpan($1.span, $2.span), $2, {}, {}, $1.number); }
| chunk_word expression         { $$ = p.chunk($1.span, $1, $2, {}, 0); }
| chunk_words expression "to" expression    { $$ = p.chunk($1.span, $1, $2, $4, 0); }
;
chunk_word: "char" | "word" | "textline" | "item";
chunk_words:
  "chars"       { $$.number = kind::Characters; }
| "words"       { $$.number = kind::Words; }
| "textlines"   { $$.number = kind::Textlines; }
| "items"       { $$.number = kind::Items; }
;
ordinal:
  "first" { $$.number = 1; } | "second" { $$.number = 2; } | "third" { $$.number = 3; } | "fourth" { $$.number = 4; }
| "fifth" { $$.number = 5; } | "sixth" { $$.number = 6; } | "seventh" { $$.number = 7; } | "eighth" { $$.number = 8; }
| "ninth" { $$.number = 9; } | "tenth" { $$.number = 10; }
| "last" { $$.number = 65535; } | "any" { $$.number = 65534; } | "mid" { $$.number = 65533; }
;
relative: "next" { $$.number = 65532; } | "prev" { $$.number = 65531; };

operation:
  STRING                        { $$ = p.quoted($1.span); }
| NUMBER                        { $$ = p.numeral($1.span); }
| CONSTANT                      { $$ = p.constant($1.number, $1.span); }
| "this" "book"                 { $$ = p.implicitObject(Implicit::ThisBook, ExtendSpan($1.span, $2.span)); }
| "this" "background"           { $$ = p.implicitObject(Implicit::ThisBackground, ExtendSpan($1.span, $2.span)); }
| "this" "page"                 { $$ = p.implicitObject(Implicit::ThisPage, ExtendSpan($1.span, $2.span)); }
| "this" "window"               { $$ = p.implicitObject(Implicit::ThisWindow, ExtendSpan($1.span, $2.span)); }
| "self"                        { $$ = p.implicitObject(Implicit::Self, $1.span); }
| "target"                      { $$ = p.implicitObject(Implicit::Target, $1.span); }
| "(" expression ")"            { $$ = $2; $$.span = ExtendSpan($1.span, $2.span); }
| "-" expression %prec SHORTEST         { $$ = p.operation($1, Subtract, {$2}); }
| "argument" expression %prec SHORTEST  { $$ = p.operation($1, Argument, {$2}); }
| "!~" expression %prec SHORTEST        { $$ = p.operation($1, BitNot, {$2}); }
| "not" expression %prec SHORTEST       { $$ = p.logical($1, {$2}); }
| expression "*" expression             { $$ = p.operation($2, Multiply, {$1, $3}); }
| expression "^" expression             { $$ = p.operation($2, Power, {$1, $3}); }
| expression "/" expression             { $$ = p.operation($2, Divide, {$1, $3}); }
| expression "div" expression           { $$ = p.operation($2, IntegerDivide, {$1, $3}); }
| expression "mod" expression           { $$ = p.operation($2, Modulo, {$1, $3}); }
| expression IS_IN expression           { $$ = p.operation($2, IsIn, {$1, $3}); }
| expression IS_NOT_IN expression       { $$ = p.operation($2, IsNotIn, {$1, $3}); }
| expression "contains" expression      { $$ = p.operation($2, Contains, {$1, $3}); }
| expression "+" expression             { $$ = p.operation($2, Add, {$1, $3}); }
| expression "-" expression             { $$ = p.operation($2, Subtract, {$1, $3}); }
| expression "&" expression             { $$ = p.operation($2, Concatenate, {$1, $3}); }
| expression "&&" expression            { $$ = p.operation($2, ConcatenateWithBlank, {$1, $3}); }
| expression "!&" expression            { $$ = p.operation($2, BitAnd, {$1, $3}); }
| expression "!|" expression            { $$ = p.operation($2, BitOr, {$1, $3}); }
| expression "!^" expression            { $$ = p.operation($2, BitXor, {$1, $3}); }
| expression "!<<" expression           { $$ = p.operation($2, BitShiftLeft, {$1, $3}); }
| expression "!>>" expression           { $$ = p.operation($2, BitShiftRight, {$1, $3}); }
| expression "and" expression           { $$ = p.logical($2, {$1, $3}); }
| expression "or" expression            { $$ = p.logical($2, {$1, $3}); }
| expression IS expression comparison_type                 { $$ = p.comparison($1, $2, $3, $4.number); }
| expression IS_NOT expression comparison_type             { $$ = p.comparison($1, $2, $3, $4.number); }
| expression COMPARISON expression comparison_type         { $$ = p.comparison($1, $2, $3, $4.number); }
| "dimensions" "(" reference_core ")" {
    $$ = p.node($1.span, p.make<OperatorExpression>(ExtendSpan($1.span, $2.span),
        getCfun(Routine::Dimensions), $3.expression));
  }
| FUNCTION_NAME "(" arguments ")"       { $$ = p.call(ExtendSpan($1.span, $4.span), Routine($1.number), {}, $3); }
| FUNCTION_NAME                         { $$ = p.name($1.span); }
| special_function
| object_specifier
| OBJECT_CLASS          { $$ = p.keyword($1.number, 136, $1.span); }
| "book"                { $$ = p.keyword(1, 136, $1.span); }
| "background"          { $$ = p.keyword(4, 136, $1.span); }
| "page"                { $$ = p.keyword(5, 136, $1.span); }
;
comparison_type:
  %empty %prec IS   { $$ = {}; }
| "as" "number"     { $$.number = -type::Number; }
| "as" "text"       { $$.number = -type::String; }
| "as" "date"       { $$.number = type::Date; }
| "as" "name"       { $$.number = type::String; }
;

special_function:
  of_this_book "(" expression ")" {
    $$ = p.call(ExtendSpan($1.span, $4.span), Routine($1.number), {$3, p.thisBook()});
  }
| of_this_book "(" expression "," expression ")" {
    $$ = p.call(ExtendSpan($1.span, $6.span), Routine($1.number), {$3, $5});
  }
| of_books "(" ")" {
    $$ = p.call(ExtendSpan($1.span, $3.span), Routine($1.number), {p.thisBook()});
  }
| of_books "(" expression ")"                       { $$ = p.call(ExtendSpan($1.span, $4.span), Routine($1.number), {$3}); }
| of_resources "(" resource_kind "," expression ")" {
    $$ = p.call(ExtendSpan($1.span, $6.span), Routine($1.number), {$3, $5});
  }
| "chooseresourceex" "(" resource_kind "," expression "," resource_kind up_to_four ")" {
    $$ = p.call(ExtendSpan($1.span, $9.span), $8.number == 2 ? ChooseResourceEx5 : ChooseResourceEx,
                {$3, $5, $7}, $8);
  }
| menu_query "(" expression in_menu menu_level ")" {
    $$ = p.call(ExtendSpan($1.span, $6.span), Routine($1.number), {$5, $3, $4, p.thisWindow()});
  }
| menu_query "(" expression in_menu menu_level "," expression ")" {
    $$ = p.call(ExtendSpan($1.span, $8.span), Routine($1.number), {$5, $3, $4, $7});
  }
| menu_setter "(" expression in_menu menu_level "," expression ")" {
    $$ = p.call(ExtendSpan($1.span, $8.span), Routine($1.number), {$3, $4, $5, $7, p.thisWindow()});
  }
| menu_setter "(" expression in_menu menu_level "," expression "," expression ")" {
    $$ = p.call(ExtendSpan($1.span, $10.span), Routine($1.number), {$3, $4, $5, $7, $9});
  }
| config_reader "(" expression "," expression up_to_two ")" {
    $$ = p.call(ExtendSpan($1.span, $7.span), Routine($1.number), {$3, $5}, $6);
  }
| config_writer "(" expression "," expression "," expression up_to_two ")" {
    $$ = p.call(ExtendSpan($1.span, $9.span), Routine($1.number), {$3, $5, $7}, $8);
  }
| "textfrompoint" "(" arguments ")"         { $$ = p.textFromPoint($1.span, $4.span, $3, p.self()); }
| "my" "textfrompoint" "(" arguments ")"    { $$ = p.textFromPoint($1.span, $5.span, $4, p.self()); }
| "textfrompoint" "(" arguments ")" "of" expression     { $$ = p.textFromPoint($1.span, $4.span, $3, $6); }
;
of_this_book:
  "isextensionadded"        { $$.number = numberOf(IsExtensionAdded); }
| "queryobject"             { $$.number = numberOf(ExtensionObjectNames); }
| "typefromobjectname"      { $$.number = numberOf(TypeFromExtObjectName); }
| "clsidfromobjectname"     { $$.number = numberOf(ClsidFromExtObjectName); }
| "extensionrefcount"       { $$.number = numberOf(ExtensionQueryValue); }
;
of_books:
  "queryAddedExtensionCLSID"    { $$.number = numberOf(ExtensionClsidList); }
| "queryaddedextension"         { $$.number = numberOf(ExtensionListGet); }
;
of_resources:
  "chooseresource" { $$.number = numberOf(ResourceChoose); }
| "resourcecount" { $$.number = numberOf(ResourceCount); }
| "resourcelist" { $$.number = numberOf(ResourceList); }
;
resource_kind: RESOURCE_TYPE { $$ = p.word($1); } | expression;
up_to_two:
  %empty                            { $$ = {}; }
| "," expression                    { p.keep($2.expression); $$.number = 1; }
| "," expression "," expression     { p.keep($2.expression); p.keep($4.expression); $$.number = 2; }
;
up_to_four:
  up_to_two
| "," expression "," expression "," expression {
    p.keep($2.expression); p.keep($4.expression); p.keep($6.expression); $$.number = 3;
  }
| "," expression "," expression "," expression "," expression {
    p.keep($2.expression); p.keep($4.expression); p.keep($6.expression); p.keep($8.expression); $$.number = 4;
  }
;
menu_query:
  "menustate"           { $$.number = numberOf(MenuState); }
| "menuitemchecked"     { $$.number = numberOf(MenuItemChecked); }
| "menuitemenabled"     { $$.number = numberOf(MenuItemEnabled); }
| "menuItemPosition"    { $$.number = numberOf(MenuItemPosition); }
| "menuenabled"         { $$.number = numberOf(MenuEnabled); }
| "menuPosition"        { $$.number = numberOf(MenuPosition); }
;
menu_setter:
  "setmenuname"             { $$.number = numberOf(SetMenuName); }
| "setmenuhelptext"         { $$.number = numberOf(SetMenuHelpText); }
| "setmenuitemname"         { $$.number = numberOf(SetMenuItemName); }
| "setmenuitemhelptext"     { $$.number = numberOf(SetMenuItemHelpText); }
;
config_reader:
  "getVlConfigVar"  { $$.number = numberOf(GetVlConfigVar); }
| "getConfigVar"    { $$.number = numberOf(GetConfigVar); }
;
config_writer:
  "setVlConfigVar"  { $$.number = numberOf(SetVlConfigVar); }
| "setConfigVar"    { $$.number = numberOf(SetConfigVar); }
;

object_specifier:
  "book" expression %prec SHORTEST              { $$ = p.object($1.span, numberOf(ObjectClass::Book), $2); }
| "background" expression container             { $$ = p.object($1.span, numberOf(ObjectClass::Background), $2, $3); }
| "background" "id" expression container {
    $$ = p.objectById(ExtendSpan($1.span, $2.span), numberOf(ObjectClass::Background), $3, $4);
  }
| relative "page" page_container {
    $$ = p.page(ExtendSpan($1.span, $2.span), Selector::Relative, $1, $3);
  }
| ordinal "page" container {
    $$ = p.page(ExtendSpan($1.span, $2.span), Selector::Ordinal, $1, $3);
  }
| "page" expression container                   { $$ = p.object($1.span, numberOf(ObjectClass::Page), $2, $3); }
| "page" "id" expression container {
    $$ = p.objectById(ExtendSpan($1.span, $2.span), numberOf(ObjectClass::Page), $3, $4);
  }
| class_object
| RESOURCE_TYPE expression container            { $$ = p.object($1.span, $1.number, $2, $3, kind::ResourceObject); }
| RESOURCE_TYPE "id" expression container       { $$ = p.objectById($1.span, $1.number, $3, $4, kind::ResourceObject); }
;
class_object:
  OBJECT_CLASS expression container             { $$ = p.object($1.span, $1.number, $2, $3); }
| OBJECT_CLASS "id" expression container {
    $$ = p.objectById($1.number == unknownClass ? $1.span : ExtendSpan($1.span, $2.span), $1.number, $3, $4);
  }
;
container: %empty %prec SHORTEST { $$ = {}; } | OF_CONTAINER expression { $$ = $2; };
page_container:
  %empty %prec SHORTEST             { $$ = {}; }
| OF_CONTAINER "this" "book"        { $$ = p.implicitObject(Implicit::ThisBook, ExtendSpan($2.span, $3.span)); }
| OF_CONTAINER "this" "background"  { $$ = p.implicitObject(Implicit::ThisBackground, ExtendSpan($2.span, $3.span)); }
;

%%

namespace {

// Tokens of tokens.def as the tables number them.
const std::array<uint16_t, 700> symbols = [] {
    std::array<uint16_t, 700> all;
    all.fill(YYUNDEF);
    const auto number = [](std::string_view name) {
        static constexpr std::pair<std::string_view, int16_t> named[] = {
            {"END_OF_TEXT", token::End}, {"EOL", token::EndOfLine}, {"DLL_TYPE", token::DllType},
            {"OBJECT_CLASS", token::ObjectClass}, {"START_SCRIPT", token::StartScript},
            {"START_STATEMENTS", token::StartStatements}, {"START_EXPRESSION", token::StartExpression},
            {"CONSTANT", token::Constant}, {"FORWARD_TO", token::ForwardTo}, {"FUNCTION_NAME", token::FunctionName},
            {"IDENTIFIER", token::Identifier}, {"NUMBER", token::Number}, {"PROPERTY_NAME", token::PropertyName},
            {"OR_CHOICE", token::OrChoice}, {"STRING", token::String}, {"SYSTEM_PROPERTY", token::SystemProperty},
            {"VAR_TYPE", token::VariableType}, {"RESOURCE_TYPE", token::ResourceType}, {"IS", token::IsPlain},
            {"IS_NOT", token::IsNot}, {"IS_IN", token::IsIn}, {"IS_NOT_IN", token::IsNotIn},
            {"COMPARISON", token::Comparison}, {"OF_CONTAINER", token::OfContainer}, {"OF_CHUNK", token::OfChunk},
        };
        for (const auto& [text, token] : named) {
            if (name == text)
                return int(token);
        }
        if (!name.starts_with('"'))
            return -1;
        name = name.substr(1, name.size() - 2);
        const Meanings& word = findWord(name);
        const int token = word.command >= 0 ? word.command : word.constant >= 0 ? word.constant : findSign(name).token;
        return token >= 0 ? token : throw std::logic_error("tokens.def has no \"" + std::string(name) + '"');
    };
    for (int symbol = 0; symbol < YYNTOKENS; ++symbol) {
        if (const int token = symbol == YYSYMBOL_YYUNDEF ? -1 : number(yytname[symbol]); token >= 0) {
            if (size_t(token) >= all.size() || all[size_t(token)] != YYUNDEF)
                throw std::logic_error("tokens.def: the number of " + std::string(yytname[symbol]) + " is not free");
            all[size_t(token)] = uint16_t(symbol);
        }
    }
    const auto expectRule = [&](int token, const char* word) {
        if (all[size_t(token)] == YYUNDEF)
            throw std::logic_error("grammar.y has no rule with \"" + std::string(word) + '"');
    };
#define COMMAND(token, word, ...) expectRule(token, word);
#define OPERATOR(...)
#define CONSTANTWORD(...)
#include "compiler/tokens.def"
    return all;
}();

// Follows the tables as the parser would, on top of its stack, which stays as it is.
class Walk {
public:
    explicit Walk(const yypstate& parser) : below_(parser.yyssp - 1), bottom_(parser.yyss), state_(*parser.yyssp) {}

    int state() const { return state_; }

    // Above 0: the state that the symbol leads to. Below: the rule that it closes.
    // 0: nothing is said of it, the state's own rule counts.
    int action(int symbol) const
    {
        const int entry = yypact[state_] + symbol;
        const bool found = !needsNoToken() && entry >= 0 && entry <= YYLAST && yycheck[entry] == symbol;
        return found ? yytable[entry] : 0;
    }
    int ownRule() const { return yydefact[state_]; }
    bool needsNoToken() const { return yypact_value_is_default(yypact[state_]); }

    void push(int state)
    {
        assert(count_ < pushed_.size());
        pushed_[count_++] = yy_state_t(state_);
        state_ = state;
    }
    // False: the stack is empty.
    bool pop()
    {
        if (!count_ && below_ < bottom_)
            return false;
        state_ = count_ ? pushed_[--count_] : *below_--;
        return true;
    }
    void reduce(int rule)
    {
        for (int length = yyr2[rule]; length > 0; --length)
            pop();
        const int made = yyr1[rule] - YYNTOKENS;
        const int next = yypgoto[made] + state_;
        push(next >= 0 && next <= YYLAST && yycheck[next] == state_ ? yytable[next] : yydefgoto[made]);
    }

private:
    const yy_state_t* below_;
    const yy_state_t* bottom_;
    int state_;
    std::array<yy_state_t, 32> pushed_;     // empty rules in a row, and there are never many
    size_t count_ = 0;
};

template<class... Numbers> void trace(const char* format, Numbers... numbers)
{
    char text[80];
    std::snprintf(text, sizeof text, format, numbers...);
    parserTrace(text);
}

// What the parser will do with the token, and then without another one.
void traceToken(const yypstate& parser, int token)
{
    Walk walk(parser);
    trace("Read char %d", token);
    for (int ahead = token;;) {
        const int action = ahead < 0 ? 0 : walk.action(symbols[size_t(token)]);
        const int rule = action < 0 ? -action : walk.ownRule();
        if (action > 0) {
            trace("Shift to %d", action);
            walk.push(action);
            ahead = -1;
        } else if (rule) {
            trace("Reduce by %d", rule);
            walk.reduce(rule);
        } else {
            for (int state = walk.state(); walk.action(YYSYMBOL_YYerror) <= 0 && walk.pop(); state = walk.state())
                trace("Error recovery pops state %d, uncovers %d", state, walk.state());
            return;
        }
        trace("State %d Char %d", walk.state(), ahead);
        if (ahead < 0 && (walk.state() == YYFINAL || !walk.needsNoToken()))
            return;
    }
}

}

bool yyexpect(const yypstate& parser, int token)
{
    const int symbol = symbols[size_t(token)];
    Walk walk(parser);
    int action;
    while (!(action = walk.action(symbol)) && walk.ownRule())
        walk.reduce(walk.ownRule());
    const bool expected = action && !yytable_value_is_error(action);
    if (parserTrace) {
        trace("yyexpect(%d) in state %d", token, int(*parser.yyssp));
        trace(expected ? " -> TRUE" : " -> FALSE");
    }
    return expected;
}

bool yybegins(const yypstate& parser, int token, int second)
{
    Walk walk(parser);
    int action;
    while (!(action = walk.action(symbols[size_t(token)])) && walk.ownRule())
        walk.reduce(walk.ownRule());
    if (action <= 0)
        return false;
    walk.push(action);
    return walk.action(symbols[size_t(second)]) > 0;
}

namespace compiler {

void (*parserTrace)(const char* text) = nullptr;

static yypstate* makeState()
{
    yypstate* const state = yypstate_new();
    return state ? state : throw std::bad_alloc();
}

Parser::Parser(Compilation& compilation, SyntaxTree& tree, ObjectNames& objects)
    : state_(makeState()), tree(tree), tokens(compilation, objects, *state_), compilation_(compilation), objects_(objects)
{
}

Parser::~Parser() { yypstate_delete(state_); }

void Parser::parse()
{
    switch (compilation_.flags & COMPILE_MODE) {
    case 2: token.number = token::StartStatements; break;
    case 3: token.number = token::StartExpression; break;
    default: token.number = token::StartScript;
    }
    const int start = token.number;
    Token before = token, beforeThat = token;
    const auto push = [&](const Symbol& symbol) {
        try {
            const int status = yypush_parse(state_, symbols[size_t(token.number)], &symbol, *this);
            return status && status != YYPUSH_MORE ? throw CompileError{Mistake::Syntax, token.span} : status;
        } catch (const CompileError& error) {
            if (error.source == token.span && (error.number == Mistake::Syntax || error.number == Mistake::NotAssignable))
                refuseWord(beforeThat, before);
            throw;
        }
    };
    for (;;) {
        const Symbol symbol{token.span, token.value, {}};
        if (parserTrace && token.number != start)
            traceToken(*state_, token.number);
        if (push(symbol) == 0)
            return;
        beforeThat = std::exchange(before, token);
        token = tokens.NextToken();
    }
}

}
