// A page turn in the real reader, from the click to the pixels: at most twice what a QGraphicsView
// takes to show another scene with the same objects, and the same in a book of 10,000 pages as in
// one of 10. After 10,000 turns the reader holds what it held after 100.

#include "platform/memory.h"
#include "platform/test.h"
#include "platform/text.h"
#include "platform/window.h"
#include "tools/driving/driving.h"

#include <QGraphicsItem>
#include <QGraphicsScene>
#include <QGraphicsView>

#include <chrono>
#include <filesystem>
#include <malloc.h>

using namespace driving;

namespace {

// Builds a book by script statements, turns its pages with mouse clicks and prints the median time
// of a turn, beside that of changing scenes in a QGraphicsView. The Qt part runs to its end first.
// Then a Turns object drives itself: each time the reader is idle again, it notes the time and
// clicks once more. The second run lets the same book grow from 10 to 10,000 pages, so the small
// book has to come first. Both sides take their shapes' places from placeOfShape.
constexpr int width = 800, height = 600, twips = 15, fewPages = 10, shapesOfPage = 8;
constexpr char story[] = "Eight planets travel round the Sun, each on a path of its own. The four inner ones are small "
                         "and made of rock; the four outer ones are giants of gas and ice. This is page ";
const QRect nextButton(680, 540, 100, 40), textBox(40, 360, 500, 160);

// Shapes stand 90 pixels apart and are 80 wide, so they don't overlap, and end at 329 at the
// lowest, above the text box at 360. Page 1, shape 2 lies at x 210 and y 20 + (37 + 106) % 200 =
// 163. From one page to the next each shape moves, so that a turn shows.
QRect placeOfShape(int page, int shape) { return {30 + 90 * shape, 20 + (page * 37 + shape * 53) % 200, 80, 110}; }

void run(const std::string& statements)
{
    if (!execute(statements))
        throw std::runtime_error(lastErrorText());
}

// Adds the width and height itself, as QRect::right() and bottom() are one less. The button goes
// from 10200,8100 to 11700,8700 in twips.
std::string drawing(const char* kind, QRect box)
{
    return Format("draw %s from %d,%d to %d,%d\n", kind, box.x() * twips, box.y() * twips,
                  (box.x() + box.width()) * twips, (box.y() + box.height()) * twips);
}

void growBookTo(int count)
{
    // Kept between calls: after a call with 10, one with 10,000 adds the other 9,990.
    static int pages = 0;
    // The button is drawn once, on the background, and clickNext finds it at the same place on
    // each page. The statements then return to the foreground, where the shapes and texts belong.
    if (pages == 0)
        run(Format("size of this book = %d,%d; send sizeToPage; send background\n", width * twips, height * twips)
            + drawing("button", nextButton)
            + "caption of selection = \"Next\"; script of selection = \"to handle buttonClick; go to next page; end\"\n"
              "send foreground");
    for (; pages < count; pages++) {
        // A new book already has its first page, so none is added for it. Later ones are added
        // from the last page, to keep them in order.
        std::string statements = pages ? "sysLockScreen = true; go to last page; send newPage\n" : "";
        for (int shape = 0; shape < shapesOfPage; shape++)
            statements += drawing(shape % 2 ? "ellipse" : "rectangle", placeOfShape(pages, shape))
                + Format("rgbFill of selection = %d,120,200\n", shape * 30);
        run(statements + drawing("field", textBox)
            + Format("text of selection = \"%s%d.\"; selection = null", story, pages));
    }
    run("save changes to this book; go to page 1");
}

void clickNext()
{
    // Found once, as asking by script at each click would add to the turns' times. Only the first
    // turn bears it, which doesn't move the median.
    static const POINT place = [] {
        POINT middle{nextButton.center().x(), nextButton.center().y()};
        ClientToScreen(HWND(std::stoi(evaluate("clientHandle of mainWindow").value())), &middle);
        return middle;
    }();
    // In turn at two places, or every second one would be a double click.
    static int aside = 20;
    // The clicks fall at x 709 and 749 of the page in turn, both within the button, which reaches
    // from 680 to 779.
    aside = -aside;
    for (const uint32_t event : {WM_MOUSEMOVE, WM_LBUTTONDOWN, WM_LBUTTONUP})
        TestMouse(event, place.x + aside, place.y);
}

using Clock = std::chrono::steady_clock;

// Takes a copy, so the caller's order stays. Of 10,000 sorted times it prints the one at index
// 5000; the list must not be empty.
void printMedian(const std::string& name, std::vector<Clock::duration> times)
{
    std::ranges::sort(times);
    std::printf("%-24s %8.1f us\n", name.c_str(),
                std::chrono::duration<double, std::micro>(times[times.size() / 2]).count());
}

void turnInQt()
{
    QGraphicsScene scenes[fewPages];
    for (int page = 0; QGraphicsScene & scene : scenes) {
        scene.setSceneRect(0, 0, width, height);
        scene.addRect(nextButton, {}, Qt::lightGray);
        scene.addSimpleText("Next")->setPos(nextButton.center());
        for (int shape = 0; shape < shapesOfPage; shape++)
            if (const QColor fill(shape * 30, 120, 200); shape % 2)
                scene.addEllipse(placeOfShape(page, shape), {}, fill);
            else
                scene.addRect(placeOfShape(page, shape), {}, fill);
        scene.addRect(textBox, {}, Qt::white);
        // The number goes up only here, after the shapes of this scene have used it.
        QGraphicsTextItem* const text = scene.addText(story + QString::number(page++));
        text->setTextWidth(textBox.width());
        text->setPos(textBox.topLeft());
    }
    QGraphicsView view;
    view.setFrameStyle(0);
    view.resize(width, height);
    view.show();
    TestPump(100);
    std::vector<Clock::duration> times;
    for (int page = 0; page < 2000; page++) {
        const auto begun = Clock::now();
        view.setScene(&scenes[page % fewPages]);
        // repaint() paints before it returns, where update() would only ask for it and leave the
        // painting out of the time.
        view.viewport()->repaint();
        times.push_back(Clock::now() - begun);
    }
    printMedian("QGraphicsView", times);
}

// The platform's handles lie in the heap, like all that they name.
void printHoldings(size_t turns)
{
    // Blocks in use within the arenas, and those that malloc has mapped on their own.
    size_t bytes = mallinfo2().uordblks + mallinfo2().hblkhd;
    // The counter is wider than a slot number: with 16 bits it could never pass UINT16_MAX, and
    // the loop wouldn't end.
    for (uint32_t slot = 1; slot <= UINT16_MAX; slot++)
        bytes += SlotSize(uint16_t(slot));
    // The count includes the descriptor that reading the folder opens itself, in both lines alike.
    std::printf("after %5zu turns        %8zu KB, %td files\n", turns, bytes / 1024,
                std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")));
}

// Each turn lasts from its click until the reader has nothing left to do.
struct Turns {
    Turns(int pageCount, std::function<void()> whenDone) : pages(pageCount), then(std::move(whenDone))
    {
        growBookTo(pages);
        // Reserved now, so that the list of times doesn't grow between the two measurements of
        // memory.
        times.reserve(count);
    }

    void next()
    {
        if (times.size() == 100 || times.size() == count)
            printHoldings(times.size());
        // Checks the first two clicks outside the measured time. Before the first, shown is empty
        // and equals no picture; after that it holds the pixels from before the last click.
        if (times.size() < 3 && std::exchange(shown, TestPixels(mainFrame()).pixels) == TestPixels(mainFrame()).pixels)
            throw std::runtime_error("a click has shown no other page");
        if (times.size() == count) {
            printMedian("a book of " + std::to_string(pages), times);
            return then();
        }
        // Set up before the click, so that the idle time that follows can't be missed. The clock
        // is read as the lambda is made, which puts the handling of the click within the time.
        whenIdleAgain([this, begun = Clock::now()] {
            times.push_back(Clock::now() - begun);
            next();
        });
        clickNext();
    }

    static constexpr size_t count = 10'000;
    const int pages;
    const std::function<void()> then;
    std::vector<Clock::duration> times;
    std::vector<uint32_t> shown;
};

void turnThrough(int pages, std::function<void()> then)
{
    // The callbacks hold a pointer to this object after turnThrough has returned, so it is static.
    // emplace destroys the previous one, which must have finished by then.
    static std::optional<Turns> turns;
    turns.emplace(pages, then);
    whenIdleAgain([] { turns->next(); });
}

}

int main(int, char** argv)
{
    // Line by line, so that results appear as they come, also through a pipe.
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    const auto compare = [] {
        turnInQt();
        TestClock(0);  // the reader rests before it sends Idle, and that takes no time now
        // The second run waits for another idle time: started directly, its emplace would destroy
        // the first Turns while that one's next() and its then are still running.
        turnThrough(fewPages, [] { whenIdleAgain([] { turnThrough(10'000, [] {}); }); });
    };
    return runInNewBook(argv, compare) ? EXIT_SUCCESS : EXIT_FAILURE;
}
