// A scrolling field with 30,000 characters in 200 runs, beside a QTextEdit with the same: a key
// typed at the start, scrolling by a line, and setting the whole text. Each up to its pixels.

#include "bench/shownpage.h"

#include "base/authoring/creation.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/loaded.h"
#include "base/tables/objectclass.h"
#include "base/text/selection.h"
#include "pcode/property.h"
#include "platform/input.h"

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QKeyEvent>
#include <QScrollBar>
#include <QTextEdit>

#include <random>

namespace {

// Times three operations on the same styled text in a field and in a QTextEdit of equal size. Both
// sides draw on sample() and make every second run bold. The field benchmarks share the one page
// that field() builds, so each sets the whole text anew instead of relying on what the last one
// left; each Qt benchmark makes its own editor. A step ends with the show() of its side, so
// painting is part of the measured time.
constexpr int width = 600, height = 450, characters = 30000, runLength = characters / 200, fontPixels = 13;
constexpr int linesScrolled = 200;  // down, and up again

// Paragraphs of about six lines.
const std::string& sample()
{
    // A default-constructed mt19937 has a fixed seed, so each run of the program measures the same
    // text.
    static const std::string text = [] {
        std::mt19937 random;
        std::string all;
        while (all.size() < characters) {
            for (int letters = 2 + int(random() % 8); letters > 0; letters--)
                all += char('a' + random() % 26);
            all += random() % 90 ? " " : "\r\n";
        }
        // The loop may overshoot. Cutting to 29,999 and adding the full stop gives exactly 30,000
        // characters, which the last run, 29,850 to 29,999, needs to be whole.
        return all.substr(0, characters - 1) + ".";
    }();
    return text;
}

int topLineAt(int step) { return std::abs(step % (2 * linesScrolled) - linesScrolled); }

struct Field : ShownPage {
    Field() : ShownPage(width, height)
    {
        OBJATTRS attributes;
        attributes.font = {.faceName = "Arial", .size = -fontPixels * twips};
        attributes.activated = false;
        attributes.borderValue = 2;
        // In twips; the second corner is pixel 599, 449 of a page of 600 by 450.
        const POINT corners[] = {{0, 0}, {(width - 1) * twips, (height - 1) * twips}};
        id = must(ask(CdbNewObject, instance, ObjectClass::Field, 2, corners, &attributes, 0));
        const Reference page(LayerNewRefVALUE(findThread(instance)->page));
        object = must(ask(CdbCreateGraphicRef, *page, ObjectClass::Field, ObjectBy::Id, id));
    }

    void set(Property property, Argument first, Argument second = {}) const
    {
        must(setProperty(instance, object, property, first, second));
    }
    void show() const { must(ask(CdbSyncScreens, instance)); }
    // The screen waits, as it would be locked for a script.
    void setAll() const
    {
        (void)ask(CdbDisplayState, instance, uint16_t(DISPLAY_SET | DISPLAY_PAINTING_HELD), 0);
        // typeKey leaves the focus and the caret in this field, so the focus is reset before the
        // text under it is replaced.
        FocusReset(findInstance(instance));
        set(Property::Scroll, 0);
        set(Property::Text, sample().c_str());
        // Bold goes to the runs at 150, 450 and so on up to 29,850, which takes 100 calls. Each
        // packs the start into the low 16 bits and the length into the high ones, so a start must
        // stay below 65,536.
        const RangeFormat bold{RangeFormat::Style, {.style = FDESC::Bold}};
        for (int start = runLength; start < characters; start += 2 * runLength)
            set(Property::RangeFontStyle, MAKELONG(start, runLength), &bold);
        (void)ask(CdbDisplayState, instance, uint16_t(DISPLAY_CLEAR | DISPLAY_PAINTING_HELD), 0);
    }
    // The screens are synced only after setAll() has lifted its hold on painting.
    void fill() const
    {
        setAll();
        show();
    }

    uint32_t id;
    VALUE object;
};

// The book stays open until the program ends.
Field& field()
{
    static Field& made = *new Field;
    return made;
}

struct Editor : QTextEdit {
    Editor()
    {
        QFont font("Arial");
        font.setPixelSize(fontPixels);
        setFont(font);
        // Inside the class, plain width and height would name the functions of QWidget.
        resize(::width, ::height);
        // With the bar there from the beginning, the lines don't get narrower when the text
        // outgrows the window.
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
        QTextEdit::show();
    }

    // Paints what it has asked for.
    void show() { QApplication::processEvents(); }
    void fill()
    {
        QTextCharFormat formats[2];
        formats[1].setFontWeight(QFont::Bold);
        clear();
        QTextCursor cursor(document());
        // One edit block makes a single change of the 200 insertions, so the layout isn't redone
        // for each. The format alternates by start / 150 % 2, so the run at 0 is plain and the one
        // at 150 bold, as in the field.
        cursor.beginEditBlock();
        for (int start = 0; start < characters; start += runLength)
            cursor.insertText(QString::fromLatin1(sample().data() + start, runLength), formats[start / runLength % 2]);
        cursor.endEditBlock();
        moveCursor(QTextCursor::Start);
        show();
    }
};

// Every second key is Backspace, so that the text keeps its length.
void typeKey(benchmark::State& state)
{
    field().fill();
    must(ask(CdbSetFocus, field().instance, FocusMode::OnPage, field().id, uint16_t(FocusLevel::WithCaret)));
    must(ask(CdbSetFocusProp, field().instance, Property::CaretAndAnchor, 0, 0));
    for (int step = 0; auto _ : state) {
        // Step 0 types a w at the start and step 1 erases it. The other way round, Backspace would
        // find nothing before the caret.
        const bool erases = step++ % 2;
        must(ask(CdbSendFocus, field().instance, erases ? FocusCommand::KeyDown : FocusCommand::Character,
                 erases ? VK_BACK : 'w', 0));
        field().show();
    }
}

void typeKeyQt(benchmark::State& state)
{
    Editor editor;
    editor.fill();
    for (int step = 0; auto _ : state) {
        const bool erases = step++ % 2;
        // The editor inserts the text of the event, not its key code, so the w is given as both.
        QKeyEvent key(QEvent::KeyPress, erases ? Qt::Key_Backspace : Qt::Key_W, Qt::NoModifier, erases ? "" : "w");
        QApplication::sendEvent(&editor, &key);
        editor.show();
    }
}

void scrollLine(benchmark::State& state)
{
    field().fill();
    for (int step = 0; auto _ : state) {
        field().set(Property::Scroll, topLineAt(step++));
        field().show();
    }
}

void scrollLineQt(benchmark::State& state)
{
    Editor editor;
    editor.fill();
    for (int step = 0; auto _ : state) {
        // The bar counts in pixels where Property::Scroll counts in lines, hence the height of a
        // line as factor.
        editor.verticalScrollBar()->setValue(topLineAt(step++) * editor.fontMetrics().height());
        editor.show();
    }
}

// With its runs, as a script would set them one by one.
void setText(benchmark::State& state)
{
    for (auto _ : state)
        field().fill();
}

void setTextQt(benchmark::State& state)
{
    Editor editor;
    for (auto _ : state)
        editor.fill();
}

BENCHMARK(typeKey)->Unit(benchmark::kMicrosecond);
BENCHMARK(typeKeyQt)->Unit(benchmark::kMicrosecond);
BENCHMARK(scrollLine)->Unit(benchmark::kMicrosecond);
BENCHMARK(scrollLineQt)->Unit(benchmark::kMicrosecond);
BENCHMARK(setText)->Unit(benchmark::kMicrosecond);
BENCHMARK(setTextQt)->Unit(benchmark::kMicrosecond);

}

int main(int argc, char** argv) { return runBenchmarks(argc, argv); }
