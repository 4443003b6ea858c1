#include "tests/compiler/treetext.h"
#include "tests/example.h"

#include <doctest/doctest.h>

#include <cstdio>

using namespace compiler;

namespace {

struct Case {
    std::string source;
    std::string tree;
};

std::string repeat(int times, std::string_view text)
{
    std::string all;
    while (times--)
        all += text;
    return all;
}

}

TEST_CASE("a script with all that scripts have becomes the tree it means")
{
    CHECK(
        treeOf(std::string(exampleScript))
        == "377 countLong [to get countLong] 0txt:1 0minLen:1 1n:-2 {step i(1, WordCount(txt), -) {"
           "if (459 #65507 minLen CharCount(txt|555{i})) {391(n, -)} [end if]} [end step]; jump498(n)} [end "
           "countLong]\n"
           "515 shade [to set shade] 0newColor:1= {482(p16397(self), newColor)} [end]\n"
           "559 keyChar [notifyAfter keyChar] 0code:1 2hits:31 {482(hits, (466 hits 1))} [end keyChar]\n"
           "380 buttonClick [to handle buttonClick] 1grid:56/-31x2[3, 4] 1names:3 1who:1 {"
           "482(n, (466 (447 7 2) (467 (461 7 4) 2))); 482(s, (443 (451 2 (451 3 2)) \"x\")); 482(lst, \"a,b,c\"); "
           "482(who, lst|398{2}); 482(lst|398{5}, \"z\"); 482(1 lst|398{#1}, \"Mr \"); 482(s, (444 lst|325{"
           "1..2} lst|398{#65535})); clear(lst|398{2}); if (435 (450 #65531 s \"mr Z\") (455 \"C\" lst)) {"
           "482(s, \"same\")} [end if]; 482(grid[2, 3], 5); statement364(grid, 1); 481(names, \"new\"); "
           "pop(0, names, who); command314(\"Your name?\", \"Ann\"); 482(who, it); "
           "if (464 (450 #65531 it constant1) (450 #65507 who \"\")) {command492(\"No name.\", \"Stop\", \"Go on\"); "
           "if (450 #65531 it \"Stop\") {jump359(-)}} [end if]; conditions {when (445 who \"ann\") {}; "
           "when (450 #65531 who \"Eve\") {482(text(277.10 \"log\"), \"known\")}; when (458 #65507 20 CharCount(who)) {"
           "482(2 text(277.10 \"log\"@page), (443 constant6 who))}} else {482(p16411(self), who)} [end conditions]; "
           "while (458 #65507 0 n) {342(n, 3); if (450 #65507 n 6) {jump611(-)} [end if]; if (458 #65507 n 4) {"
           "jump598(-)} [end if]} [end while]; do {482(n, (466 n 1))} until (459 #65507 10 n); "
           "get(countLong[\"one three seven\", 4](self)); 482(shade[](self), constant12); "
           "482(flag, (435 (462 (450 #65507 n 3)) (458 #65507 2 n))); send514 refresh(n, \"a\") to 469.5 2@book; "
           "send514 tick() to self when idle; in 277.38 \"side\" {statement378(469.5relative65532)} [end in]; "
           "statement358(\"n = n + 1\"); 482(n, Evaluate(\"n * 2\")); 482(k, (460 n)); link \"mylib\" {"
           "1 4 addTwo = sum2(4 4 )} [end linkDLL]; get(addTwo[3, 4](self)); 427(n, \"0.00\"); "
           "forward659} [end buttonClick]\n");
}

// Operands must lie in the order in which the routines take them.
TEST_CASE("each command has its operands in their places")
{
    const Case cases[] = {
        {"drag self", "statement346(self, #0)"},
        {"drag self within page 2 silently", "statement346(self, #1, 469.5 2)"},
        {"add extension", "statement662(empty)"},
        {"add extension \"a\" to this book", "statement683(\"a\", book)"},
        {"remove extension \"a\" from this book", "statement684(\"a\", book)"},
        {"remove sysbook", "statement667(empty)"},
        {"store backgroundimage", "statement259(keyword(1, 128))"},
        {"remove pageimage", "statement488(keyword(0, 128), keyword(1, 128))"},
        {"remove script of self", "statement504(self)"},
        {"edit script of page 2", "statement349(469.5 2)"},
        {"importgraphic \"a.bmp\"", "statement263(\"a.bmp\")"},
        {"unlinkdll \"a.dll\"", "statement274(\"a.dll\")"},
        {"unlinkdll functions \"f\" from \"a.dll\"", "statement635(\"f\", \"a.dll\")"},
        {"untranslatewindowmessage 5", "statement269(5, p16600(sys123))"},
        {"untranslatewindowmessage 5 send doIt to self for 7", "statement269(5, 7, self, #1, 'doIt)"},
        {"untranslatewindowmessage 5 get doIt of self", "statement269(5, p16600(sys123), self, #0, 'doIt)"},
        {"untranslateallwindowmessages", "statement270()"},
        {"untranslateallwindowmessages for 5", "statement270(5)"},
        {"close page", "statement563(keyword(5, 136))"},
        {"executeremote \"x\" topic \"b\"", "statement278(\"x\", keyword(1, 1), \"b\")"},
        {"getremote \"x\"", "command279(\"x\", keyword(1, 1), keyword(1, 1))"},
        {"setremote \"x\" to 5 application \"a\"", "statement271(\"x\", 5, \"a\", keyword(1, 1))"},
        {"respondremote \"a\", 5", "statement280(list(\"a\", 5))"},
        {"enable menuitem \"Open\" in menu \"File\" at reader", "statement585(\"Open\", list(\"File\"), #2)"},
        {"activate menuitem \"Open\"", "statement585(\"Open\", list(constant1), #0)"},
        {"check menuitem \"a\" in menu \"b\" in menu \"c\"", "statement587(\"a\", list(\"b\", \"c\"), #0)"},
        {"uncheck menuitem \"a\" at both", "statement590(\"a\", list(constant1), #3)"},
        {"activate self", "statement586(self)"},
        {"add menuitem \"a\" alias \"b\" to menu \"File\" position 3 at author with helptext \"h\"",
         "statement591(\"a\", \"b\", list(\"File\"), 3, #1, \"h\")"},
        {"add menuitem \"a\" to menu \"File\"", "statement591(\"a\", constant1, list(\"File\"), #0, #0, constant1)"},
        {"remove separator 2 in menu \"File\"", "statement592(2, list(\"File\"), #0)"},
        {"add menu \"a\"", "statement304(\"a\", constant1, list(constant1), #0, #0, constant1)"},
        {"add menu \"a\" in menu \"b\" position 2", "statement304(\"a\", constant1, list(\"b\"), 2, #0, constant1)"},
        {"remove menu \"a\"", "statement619(\"a\", list(constant1), #0)"},
        {"enable menu \"a\" in menu \"b\"", "statement596(\"a\", list(\"b\"), #0)"},
        {"align left", "statement307(left)"},
        {"ask \"x\"", "command314(\"x\")"},
        {"ask password \"x\"", "command593(\"x\")"},
        {"continue", "jump425(-)"},
        {"continue step i", "jump613(i)"},
        {"break", "jump359(-)"},
        {"break to system", "jump597(-)"},
        {"break conditions", "jump600(-)"},
        {"break step i", "jump601(i)"},
        {"return", "jump498(-)"},
        {"return 1, 2", "jump498(list(1, 2))"},
        {"increment n", "391(n, -)"},
        {"decrement item 2 of x by 2", "342(x|398{2}, 2)"},
        {"put 5", "482(commandwindow, 5)"},
        {"put 1, 2 after it", "482(2 it, list(1, 2))"},
        {"set the text of self to \"x\"", "482(text(self), \"x\")"},
        {"sysUnits = 5", "482(sys33, 5)"},
        {"push", "statement616(page)"},
        {"push self onto x", "481(x, self)"},
        {"push onto x", "481(x, page)"},
        {"pop", "command615()"},
        {"pop after x", "614(2 x, -)"},
        {"pop x before y", "pop(1, x, y)"},
        {"draw rectangle from 1,2 to 3,4", "draw(8, 0, pair(1, 2), pair(3, 4))"},
        {"draw a line tool from 1,2 to 3,4 to 5,6 with shift and ctrl",
         "draw(14, 633, pair(1, 2), pair(3, 4), pair(5, 6))"},
        {"draw button at 5,6 with shift", "draw(9, 521, pair(5, 6))"},
        {"export \"a\" as \"b\" using \"c\"", "statement360(\"a\", \"b\", \"c\")"},
        {"import \"a\" as \"b\" using \"c\"", "statement386(\"a\", \"b\", \"c\")"},
        {"import pages 1 to 3 of \"book\" without background", "statement388(1, 3, \"book\", #0)"},
        {"import pages 1 to 3 of \"book\"", "statement388(1, 3, \"book\", #1)"},
        {"import bitmap resource \"a\" as \"b\"", "statement389(#1, \"a\", \"b\")"},
        {"export resource \"a\" as \"b\" optimizePalette", "statement361(\"a\", \"b\", #1)"},
        {"export graphic from self to \"b\" overwrite", "statement673(self, #1, \"b\", constant1, #0)"},
        {"export graphic from self to \"b\" as \"bmp\"", "statement673(self, #0, \"b\", \"bmp\", #0)"},
        {"replace resource \"a\" with resource \"b\"", "statement675(\"a\", \"b\")"},
        {"replace resource \"a\" with \"b\"", "statement491(\"a\", \"b\")"},
        {"copy resource icon \"x\" to this book", "statement337(621.2 \"x\", book)"},
        {"remove resource bitmap \"a\"", "statement489(621.1 \"a\")"},
        {"edit resource bitmap id 5", "statement658(621.1id 5)"},
        {"new page", "command422(keyword(5, 136))"},
        {"new bitmap", "command657('bitmap)"},
        {"new bitmap from \"x\"", "command655(#1, \"x\")"},
        {"flip", "statement368(#1)"},
        {"flip 3 pages", "statement368(3)"},
        {"format date x as \"d\" from \"m\"", "340(x, \"d\", \"m\")"},
        {"format time x from \"m\"", "539(x, -, \"m\")"},
        {"forward to parent", "forward606"},
        {"forward to system", "forward607"},
        {"forward if", "send371 if()"},
        {"fxdissolve fast to gray", "statement293(#6)"},
        {"fxwipe left fast to black", "statement294(#34)"},
        {"fxwipe top to page 3", "statement294(#12, 469.5 3)"},
        {"fxzoom slow to white at 5,5", "statement295(#73, page, pair(5, 5))"},
        {"fxzoom", "statement295(#0, page)"},
        {"transition \"x\" at 1,2 to page 2", "statement296(\"x\", #76, 469.5 2, pair(1, 2))"},
        {"go page \"x\" of book \"y\" with password \"z\"", "statement378(469.5 \"x\"@320.1 \"y\", \"z\")"},
        {"hide", "statement382(p16814(window))"},
        {"hide commandwindow", "statement608(#4)"},
        {"show commandwindow", "statement630(#4)"},
        {"hide menubar", "statement608(#1)"},
        {"show viewer \"a\" as modal", "statement632(277.38 \"a\", #2, #0)"},
        {"show viewer \"a\" as notactive at 1,2", "statement632(277.38 \"a\", #4, #1, pair(1, 2))"},
        {"mmClose all", "statement638(keyword(1, 1), #0)"},
        {"mmClose clip \"a\" notify self", "statement638(621.16 \"a\", #0, self)"},
        {"mmPause all", "statement645(keyword(1, 1), #0)"},
        {"mmSeek clip \"a\" to 5 from end wait", "statement639(621.16 \"a\", #1, 5, #0)"},
        {"mmSeek clip \"a\" to 5", "statement639(621.16 \"a\", #0, 5, #1)"},
        {"mmStep clip \"a\" back by 3", "statement640(621.16 \"a\", #0, 3, #0)"},
        {"mmPlay clip \"a\"", "statement641(621.16 \"a\", #0, keyword(1, 1), keyword(1, 1), page, #0)"},
        {"mmPlay clip \"a\" from 1 to 2 in stage \"s\" autoClose wait notify self",
         "statement641(621.16 \"a\", #1, 1, 2, 277.26 \"s\", #1, self)"},
        {"mmShow clip \"a\" in stage \"s\"", "statement649(621.16 \"a\", #0, 277.26 \"s\")"},
        {"InstallFontResource \"a\" hidden", "statement653(\"a\", #1)"},
        {"insert graphic \"a\" after text of field \"b\"", "insert(2, text(277.10 \"b\"), \"a\")"},
        {"magnify", "statement404(#2)"},
        {"magnify 3 at 1,2", "statement405(3, pair(1, 2))"},
        {"move self to 1,2", "statement610(self, pair(1, 2))"},
        {"move by 1,2", "statement609(self, pair(1, 2))"},
        {"pause 5", "statement538(5)"},
        {"pause 5 seconds", "statement473(5)"},
        {"print", "statement477(#1)"},
        {"print all pages", "statement478()"},
        {"readfile \"a\" to \"b\"", "command617(\"a\", \"b\")"},
        {"readfile \"a\" for 5", "command618(\"a\", 5)"},
        {"seekfile \"a\" for 5 from \"end\"", "command624(\"a\", 5, \"end\")"},
        {"reset x", "statement493(x)"},
        {"clear x", "clear(x)"},
        {"clear button \"a\" of page 2", "clear(277.9 \"a\"@469.5 2)"},
        {"clear self", "clear(self)"},
        {"clear item 2 of x", "clear(x|398{2})"},
        {"request \"a\"", "command492(\"a\")"},
        {"request \"a\" with \"b\" or \"c\" or \"d\"", "command492(\"a\", \"b\", \"c\", \"d\")"},
        {"restore menubar at reader", "statement620(#2)"},
        {"save as \"a\", 1", "statement623(\"a\", 1, #0)"},
        {"save as exe32 \"a\", 1", "statement623(\"a\", 1, #3)"},
        {"search for \"x\" locateonly", "command507(#96, keyword(1, 1), \"x\")"},
        {"search page records for \"x\" by case as word", "statement506(#23, keyword(1, 1), \"x\")"},
        {"search page in field \"a\" for \"x\" as word", "statement506(#21, 277.10 \"a\", \"x\")"},
        {"select all", "select625(yes, )"},
        {"select all button", "select626(yes, #9)"},
        {"select all from 1,2 to 3,4", "select627(yes, pair(1, 2), pair(3, 4))"},
        {"extend select self, target", "select628(no, list(self, target))"},
        {"sort", "sort(-, -, key(0, 0, -))"},
        {"sort by text name of self, descending number x", "sort(-, -, key(0, 0, p16411(self)), key(1, 2, x))"},
        {"sort pages 1 to 5", "sort(1, 5, key(0, 0, -))"},
        {"sort pages 1 to 5 by date x", "sort(1, 5, key(0, 6, x))"},
        {"send a 1, 2 to b in viewer \"c\"", "send514 a(1, 2) to b in 277.38 \"c\""},
        {"send a to system", "send629 a()"},
        {"send a to system self", "send629 a() in self"},
        {"send (x & \"y\") 1 to self when z in viewer \"c\"",
         "send514 <(443 x \"y\")>(1) to self in 277.38 \"c\" when z"},
        {"send text to self", "send514 text() to self"},
        {"sendnotifybefore a to self in viewer \"x\"", "send560 a() to self in 277.38 \"x\""},
        {"sendnotifyafter a", "send561 a()"},
        {"x of self = 5", "482(x[](self), 5)"},
        {"x[1] of self = 5", "482(x[1](self), 5)"},
        {"my text = \"a\"", "482(text(self), \"a\")"},
        {"my f(1) = 5", "482(f[1](self), 5)"},
        {"caption of button \"a\" = \"x\"", "482(p16389(277.9 \"a\"), \"x\")"},
        {"rate of clock \"a\" = 5", "482(p36869(277.700 \"a\"), 5)"},
        {"first word of x = 5", "482(x|555{#1}, 5)"},
    };
    for (const auto& [source, tree] : cases) {
        CAPTURE(source);
        CHECK(treeOf(source, 2) == "{" + tree + "}");
    }
}

TEST_CASE("an expression groups as it reads")
{
    const Case cases[] = {
        {"a - b - c", "(460 (460 a b) c)"},
        {"a ^ b ^ c", "(451 a (451 b c))"},
        {"a + b * c", "(466 a (467 b c))"},
        {"a & b + c", "(443 a (466 b c))"},
        {"not a = b", "(450 #65507 (462 a) b)"},
        {"not a and b", "(435 (462 a) b)"},
        {"-a ^ 2", "(451 (460 a) 2)"},
        {"a > b", "(458 #65507 b a)"},
        {"a >= b as text", "(459 #65531 b a)"},
        {"a is b", "(450 #65531 a b)"},
        {"a is not b as date", "(463 #7 a b)"},
        {"a is not in b and c is in d", "(435 (457 a b) (455 c d))"},
        {"a < b < c", "(458 #65507 (458 #65507 a b) c)"},
        {"a contains b & c", "(445 a (443 b c))"},
        {"text of field \"a\" && text of field \"b\" of page 2", "(444 text(277.10 \"a\") text(277.10 \"b\"@469.5 2))"},
        {"chars 1 to 2 of word 3 of x", "x|555{3}|325{1..2}"},
        {"char 2 of word 3 of x", "x|555{3}|325{2}"},
        {"first word of textline 2 of text of field \"a\"", "text(277.10 \"a\")|499{2}|555{#1}"},
        {"checked", "'checked"},
        {"checked of self", "p16391(self)"},
        {"icon of self", "p16404(self)"},
        {"focus", "p16454(window)"},
        {"selectedText", "p16898(window)"},
        {"next page", "469.5relative65532"},
        {"next page of this book", "469.5relative65532@book"},
        {"previous page of this background", "469.5relative65531@background"},
        {"last page of book \"x\"", "469.5nth65535@320.1 \"x\""},
        {"page 2 of book \"x\"", "469.5 2@320.1 \"x\""},
        {"background id 5 of this book", "317.4id 5@book"},
        {"clock 3", "277.700 3"},
        {"gizmo \"a\"", "277.661 \"a\""},
        {"gizmo \"a\" of page 3", "277.661 \"a\"@469.5 3"},
        {"field \"a\" of group \"b\" of page 3", "277.10 \"a\"@277.11 \"b\"@469.5 3"},
        {"field \"a\" of this background", "277.10 \"a\"@background"},
        {"isExtensionAdded(\"a\")", "IsExtensionAdded(\"a\", book)"},
        {"isExtensionAdded(\"a\", self)", "IsExtensionAdded(\"a\", self)"},
        {"queryAddedExtension()", "ExtensionListGet(book)"},
        {"queryAddedExtensionCLSID(self)", "ExtensionClsidList(self)"},
        {"chooseResource(icon, self)", "ResourceChoose('icon, self)"},
        {"chooseResource(\"icon\", self)", "ResourceChoose(\"icon\", self)"},
        {"chooseResourceEx(icon, self, bitmap, 1, 2)", "ChooseResourceEx5('icon, self, 'bitmap, 1, 2)"},
        {"chooseResourceEx(icon, self, bitmap)", "ChooseResourceEx('icon, self, 'bitmap)"},
        {"chooseResourceEx(icon, self, bitmap, 1, 2, 3, 4)", "ChooseResourceEx('icon, self, 'bitmap, 1, 2, 3, 4)"},
        {"resourceCount(icon, self)", "ResourceCount('icon, self)"},
        {"menuState(\"a\" in menu \"b\" at reader)", "MenuState(#2, \"a\", list(\"b\"), window)"},
        {"menuEnabled(\"a\", viewer \"x\")", "MenuEnabled(#0, \"a\", list(constant1), 277.38 \"x\")"},
        {"setMenuName(\"a\" in menu \"b\", \"c\")", "SetMenuName(\"a\", list(\"b\"), #0, \"c\", window)"},
        {"getConfigVar(1, 2)", "GetConfigVar(1, 2)"},
        {"setConfigVar(1, 2, 3, 4, 5)", "SetConfigVar(1, 2, 3, 4, 5)"},
        {"textFromPoint(1, 2) of field \"a\"", "TextFromPoint(1, 2, 277.10 \"a\")"},
        {"my textFromPoint(1)", "TextFromPoint(1, self)"},
        {"dimensions(x)", "(446 x)"},
        {"round", "round"},
        {"round(1, 2, 3)", "Round(1, 2, 3)"},
        {"x of y of z", "x[](y[](z))"},
        {"keyA", "constant-65"},
        {"black", "constant11"},
        {"(a + b) * c", "(467 (466 a b) c)"},
        {"bitnot a bitand b", "(437 (438 a) b)"},
        {"a !<< 2 !| b", "(439 (440 a 2) b)"},
        {"field", "keyword(10, 136)"},
        {"menubar of self", "p16744(self)"},
        {"sharedscript of self", "p16987(self)"},
        {"the text of the field \"a\"", "text(277.10 \"a\")"},
        {"@text", "text"},
        {"self is x or y", "(464 (450 #65531 self x) y)"},
        {"charCount(text of self) > 5 or a", "(464 (458 #65507 5 CharCount(text(self))) a)"},
    };
    for (const auto& [source, tree] : cases) {
        CAPTURE(source);
        CHECK(treeOf(source, 3) == tree);
    }
}

TEST_CASE("handlers, blocks and declarations in all their forms")
{
    const Case cases[] = {
        {"\n\n-- nothing\n", ""},
        {"to set size a, b to LONG c\nend SIZE", "515 size [to set size] 0a:1 0b:1 0c:-31= {} [end SIZE]\n"},
        {"to get sum fixed a[3], long dynamic b[,] by reference, string\nreturn 1\nend",
         "377 sum [to get sum] 0a:56/1x1[3]fixed 0b:56/-31x2[]& 0string:1 {jump498(1)} [end]\n"},
        // Words of the language can name handlers.
        {"to handle put\nend put", "380 put [to handle put] {} [end put]\n"},
        {"notifyBefore enterPage\nif a\nelse\nb = 1\nend\nend",
         "558 enterPage [notifyBefore enterPage] {if a {} else {482(b, 1)}} [end]\n"},
        {"to handle x\nlocal x, y[3], fixed z[2,3], dynamic w[,]\nsystem string variables s, t\nend",
         "380 x [to handle x] 1x:1 1y:56/1x1[3] 1z:56/1x2[2, 3]fixed 1w:56/1x2[] 2s:5 2t:5 {} [end]\n"},
        {"to handle x\nstep i from 1 to 9 by 2\nend\nstart spooler\nend spooler\nin context of page 2\nend\nend",
         "380 x [to handle x] {step i(1, 9, 2) {}; spooler {} [end spooler]; in 469.5 2 {}} [end]\n"},
        {"to handle x\ntranslateWindowMessage for 7\n\non 5 send doIt to self protected\n"
         "on 6 get text return LONG\nend\nend",
         "380 x [to handle x] {translate 7 {on(3, 10, doIt, 5, self, yes); on(3, 4, text, 6, page, no)}} [end]\n"},
        {"to handle x\nlinkDLL \"a\"\nint f(string)\nint g = \"b\"\nend\nend", "33267 at 46 <\"b\">"},
        {"to handle x\nlinkDLL \"a\"\nint f(string, word)\nint g = 12()\nend\nint = 3\nend",
         "380 x [to handle x] {link \"a\" {0 2 f(9 3 ); 2 2 g = 12()}; 482(int, 3)} [end]\n"},
    };
    for (const auto& [source, tree] : cases) {
        CAPTURE(source);
        CHECK(treeOf(source) == tree);
    }
}

// The parser's stack would hold the members of a list if the rules grew to the right.
TEST_CASE("lists may be longer than the nesting of a script is deep")
{
    CHECK(treeOf("f(1" + repeat(500, ", 1") + ")", 3) == "f[1" + repeat(500, ", 1") + "](self)");
    CHECK(treeOf(repeat(500, "a = 1\n"), 2).size() == 2 + 500 * 9 + 499 * 2);
}

// The scanner relies on it: what the parser is expected to do, it does.
TEST_CASE("the parser is where its tables said that it would be")
{
    static std::string reached, different;
    parserTrace = [](const char* text) {
        int token, state;
        if (std::sscanf(text, "State %d", &state) == 1)
            reached = std::to_string(state);
        else if (std::sscanf(text, "yyexpect(%d) in state %d", &token, &state) == 2 && !reached.empty()
                 && std::to_string(state) != reached)
            different += reached + " " + std::to_string(state) + "\n";
    };
    treeOf("to handle a\nput first word of x & y is not in z into text of field 1\nif my b then\nreturn\nend\nend a");
    parserTrace = nullptr;
    CHECK(!reached.empty());
    CHECK(different == "");
}
