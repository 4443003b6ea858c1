// makebook BOOK TEXT...: makes a book from script text (docs/books.md).
//
// The real reader opens an empty book, off the screen and with settings of its own, and runs the statements one after
// the other. Names of files count from the folder of the text. BOOK is replaced only when all have run.

#include "tools/driving/driving.h"

#include "compiler/compiler.h"
#include "platform/file.h"
#include "platform/test.h"
#include "runtime/interp/environment.h"
#include "tools/sanitizers.h"
#include "util/late.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iostream>

using namespace driving;
namespace fs = std::filesystem;

namespace {

std::vector<fs::path> texts;
std::string place;  // "file:line" of the statement under way

[[noreturn]] void fail(const std::string& reason)
{
    std::cerr << place << ": " << reason << std::endl;
    _exit(EXIT_FAILURE);
}

// Empty when there is none.
std::string mistakeIn(const std::string& statements)
{
    constexpr uint32_t asStatements = 2;
    COMPILECTX context{.packet = &interp::environment};
    const bool compiles = CompilerCompileText(&context, interp::environment.currentPage, fromUtf8(statements).c_str(),
                                              asStatements | compiler::COMPILE_WRAP);
    return compiles ? "" : toUtf8(context.errorText);
}

void run(const std::string& statements)
{
    if (!execute(statements))
        fail(lastErrorText());
}

// A statement is as many lines as it takes to compile, up to an empty one. Lines that begin with a bar are a text, which
// stands at the end of the line before them.
void runText(const fs::path& path)
{
    std::ifstream in(path);
    if (place = path; !in)
        fail("there is no such file");
    SetCurrentDirectory(fromUtf8("C:" + path.parent_path().string()));
    std::vector<std::string> lines;
    for (std::string line; std::getline(in, line);)
        lines.push_back(line);
    lines.emplace_back();

    std::string statement;
    for (size_t at = 0; at < lines.size();) {
        if (statement.empty())
            place = path.string() + ":" + std::to_string(at + 1);
        const bool isLast = lines[at].empty();
        statement += lines[at++];
        std::vector<std::string> text;
        for (; at < lines.size() && lines[at].starts_with('|'); at++)
            text.push_back(lines[at].substr(lines[at].starts_with("| ") ? 2 : 1));
        statement += (text.empty() ? "" : " " + literalOf(text)) + "\r\n";
        if (const std::string mistake = mistakeIn(statement); mistake.empty())
            run(std::exchange(statement, {}));
        else if (isLast)
            fail(mistake);
    }
}

void fillBook()
{
    TestAnswer([](const TestQuestion& question) -> std::optional<int> { fail(toUtf8(question.text)); });
    std::ranges::for_each(texts, runText);
}

}

int main(int argc, char** argv)
{
    if (argc < 3) {
        std::cerr << "usage: makebook BOOK TEXT...\n";
        return EXIT_FAILURE;
    }
    for (int i = 2; i < argc; i++)
        texts.push_back(fs::absolute(argv[i]));
    place = argv[1];
    return runInNewBook(argv, fillBook, argv[1]) ? EXIT_SUCCESS : EXIT_FAILURE;
}
