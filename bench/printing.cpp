// Printing the sample book, a page on each sheet, in the real reader. A sheet costs at most three
// times what QPdfWriter alone takes for the same text and pictures, which poppler takes out of
// what was printed. 500 sheets take at most 1.5 times the memory of 50, the file's bytes apart.

#include "launch/start/program.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/test.h"
#include "platform/window.h"
#include "tools/driving/driving.h"

#include <QBuffer>
#include <QDir>
#include <QImage>
#include <QPainter>
#include <QPdfWriter>
#include <QProcess>

#include <filesystem>
#include <fstream>
#include <malloc.h>

namespace {

namespace fs = std::filesystem;

constexpr int rounds = 3;

std::string home;

struct SheetContents {
    QStringList lines;
    std::vector<QImage> pictures;
};

QString printedFile() { return QString::fromStdString(home + "/print.pdf"); }

// The arguments go to the program as a list, without a shell, so spaces or stars in a path need no
// quoting. Returns its standard output.
QString run(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.start(program, arguments);
    process.waitForFinished();
    return process.readAllStandardOutput();
}

std::vector<SheetContents> readBack(int sheets)
{
    std::vector<SheetContents> all{size_t(sheets)};
    const QDir folder(QString::fromStdString(home));
    // With -p the page number becomes part of each file's name: picture-007-012.ppm is from page
    // 7. The second part between the hyphens, less 1, is the index of the sheet below.
    run("pdfimages", {"-p", printedFile(), folder.filePath("picture")});
    for (const QString& name : folder.entryList({"picture-*"}))
        all.at(size_t(name.section('-', 1, 1).toInt() - 1)).pictures.emplace_back(folder.filePath(name));
    // pdftotext ends each page with a form feed, so the split gives one part for each sheet and an
    // empty one after the last.
    const QStringList texts = run("pdftotext", {"-raw", printedFile(), "-"}).split('\f');
    for (int i = 0; i < sheets; i++)
        all[size_t(i)].lines = texts[i].split('\n');
    return all;
}

// Lays out the same lines and pictures without regard to their places, as the time to write them
// is what counts. The result goes to a buffer in memory and is thrown away.
void writeAlone(const std::vector<SheetContents>& sheets)
{
    QBuffer bytes;
    bytes.open(QIODevice::WriteOnly);
    QPdfWriter writer(&bytes);
    // At 300 dots per inch the 60 units between lines are a fifth of an inch, or 14.4 points,
    // enough for the 12-point font.
    writer.setResolution(300);
    QPainter painter(&writer);
    // Without this hint Qt may store pictures as JPEG in the PDF, which is different work.
    painter.setRenderHint(QPainter::LosslessImageRendering);
    painter.setFont(QFont("Liberation Sans", 12));
    for (const SheetContents& sheet : sheets) {
        // QPdfWriter starts with its first page open, so a new one is needed before each sheet but
        // the first.
        if (&sheet != &sheets.front())
            writer.newPage();
        for (const QImage& picture : sheet.pictures)
            painter.drawImage(0, 0, picture);
        for (int y = 0; const QString& line : sheet.lines)
            painter.drawText(300, y += 60, line);
    }
}

// The least of some rounds, in the processor's time.
double millisecondsOf(auto work)
{
    // Starts at infinity so that the first round replaces it. std::clock counts this process
    // alone, so time spent waiting or in other programs is left out.
    double least = HUGE_VAL;
    for (int round = 0; round < rounds; round++) {
        const std::clock_t start = std::clock();
        work();
        least = std::min(least, 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC);
    }
    return least;
}

void must(const std::string& statements)
{
    if (!driving::execute(statements)) {
        std::fprintf(stderr, "%s\n", driving::lastErrorText().c_str());
        std::exit(1);
    }
}

// The most that the process has held meanwhile.
double megabytesFor(int sheets, int pages)
{
    // Returns free heap pages to the system first, so that leftovers of earlier work don't raise
    // the starting point.
    malloc_trim(0);
    // On Linux, writing 5 here sets the process's peak memory back to what it holds now. The
    // temporary stream is closed, and so written, at the end of the statement.
    std::ofstream("/proc/self/clear_refs") << 5;
    // Prints the whole book as often as it fits and then the remaining pages. With 12 pages, 50
    // sheets are 4 times the book and 2 pages more, in one print job.
    must("start spooler; step n from 1 to " + std::to_string(sheets / pages) + "; print all; end; print "
         + std::to_string(sheets % pages) + "; end");
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    // Skips word by word to the peak's label. The number after it is in kB of 1024 bytes, hence
    // the factor below, while the result is in millions of bytes.
    for (std::string word; status >> word && word != "VmHWM:";) {}
    status >> kilobytes;
    return (kilobytes * 1024 - double(fs::file_size(home + "/print.pdf"))) / 1e6;
}

void measure()
{
    const int pages = std::stoi(driving::evaluate("pageCount of this book").value());
    const double ours = millisecondsOf([] { must("start spooler; print all; end"); }) / pages;
    // Reads the file that the line above has just printed, so it must come after it and before
    // megabytesFor prints other numbers of sheets.
    const std::vector<SheetContents> sheets = readBack(pages);
    const double alone = millisecondsOf([&] { writeAlone(sheets); }) / pages;
    std::printf("a sheet: %.1f ms, QPdfWriter alone %.1f ms: %.2f times\n", ours, alone, ours / alone);
    const double few = megabytesFor(50, pages), many = megabytesFor(500, pages);
    std::printf("50 sheets: %.0f MB, 500 sheets: %.0f MB: %.2f times\n", few, many, many / few);
    driving::endReader();
}

int runReader(platform::HMODULE program, const char*, int show)
{
    // Answers each question with its usual answer, so that no dialog waits for a person.
    platform::TestAnswer([](const platform::TestQuestion& question) { return std::optional(question.usual); });
    // The measuring starts once the reader is idle, with the book open. The flag is set before
    // measure is called, so if the reader becomes idle again, even during the measuring, it isn't
    // started twice.
    platform::TestWhenIdle([begun = false]() mutable {
        if (!std::exchange(begun, true))
            measure();
    });
    return runStartProgram(readerProgram, program, ("C:" + home + "/planets.vlk").c_str(), show);
}

}

int main(int, char** argv)
{
    home = fs::temp_directory_path() / "vellumia-bench-XXXXXX";
    if (!mkdtemp(home.data()))
        return 1;
    // The reader works on a copy in the temporary folder, under the name that runReader opens, and
    // leaves the sample as it is.
    fs::copy_file(SAMPLE_BOOK, home + "/planets.vlk");
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("XDG_RUNTIME_DIR", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // An argument count of 1 passes on the program's name alone.
    const int result = platform::PlatformRun(1, argv, runReader);
    fs::remove_all(home);
    return result;
}
