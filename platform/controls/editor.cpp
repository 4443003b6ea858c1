// Text editing, borrowed from widgets that are never shown.

#include "platform/inner/editor.h"

#include "platform/inner/wide.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QProxyStyle>
#include <QScrollBar>
#include <QTextBlock>

namespace platform {
namespace {

// Passwords are shown as the character that the program chose.
class PasswordStyle final : public QProxyStyle {
public:
    // Through uint8_t, so that a byte over 127 doesn't become a negative character code.
    explicit PasswordStyle(char character) : character_(uint8_t(character)) {}

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* more) const override
    {
        return hint == SH_LineEdit_PasswordCharacter ? character_ : QProxyStyle::styleHint(hint, option, widget, more);
    }

private:
    const int character_;
};

QString qtText(std::string_view bytes)
{
    // The widgets count a line end as one character, so each pair becomes a single line feed.
    QString text = QString::fromStdU16String(Wide(bytes));
    return text.replace("\r\n", "\n");
}

std::string bytesOf(QString text)
{
    // A QTextCursor parts the lines of its selected text with this separator instead of a line
    // feed.
    text.replace(QChar::ParagraphSeparator, '\n');
    // Every line feed becomes a pair, so a text set with lone ones comes back longer.
    return Bytes(text.replace('\n', "\r\n").toStdU16String());
}

QColor colour(COLORREF c) { return QColor(GetRValue(c), GetGValue(c), GetBValue(c)); }

// sendEvent returns when the event has been handled, so a temporary will do.
void send(QWidget& widget, QEvent&& event) { QCoreApplication::sendEvent(&widget, &event); }

}

Editor::Editor(Lines lines, Qt::Alignment align, std::function<void()> outdated)
{
    // Only text sets the mark; a new selection calls outdated instead. From here on exactly one of
    // line_ and page_ is set, and the other methods choose by that.
    const auto note = [this] { changed_ = true; };
    if (lines == Lines::One) {
        line_ = std::make_unique<QLineEdit>();
        line_->setFrame(false);
        line_->setAlignment(align | Qt::AlignVCenter);
        line_->setDragEnabled(false);
        QObject::connect(line_.get(), &QLineEdit::textChanged, line_.get(), note);
        QObject::connect(line_.get(), &QLineEdit::selectionChanged, line_.get(), outdated);
    } else {
        page_ = std::make_unique<QPlainTextEdit>();
        page_->setFrameShape(QFrame::NoFrame);
        // Hidden bars still keep range and value, which Edit copies to its window.
        page_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        page_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        page_->setLineWrapMode(lines == Lines::Many ? QPlainTextEdit::NoWrap : QPlainTextEdit::WidgetWidth);
        page_->document()->setDocumentMargin(1);
        // Else the viewport would paint over the ground that is drawn before it.
        page_->viewport()->setAutoFillBackground(false);
        QObject::connect(page_.get(), &QPlainTextEdit::textChanged, page_.get(), note);
        QObject::connect(page_.get(), &QPlainTextEdit::selectionChanged, page_.get(), outdated);
    }
    widget().setAcceptDrops(false);
    widget().setContextMenuPolicy(Qt::NoContextMenu);  // it would run a loop of its own
}

Editor::~Editor() = default;

QWidget& Editor::widget() const { return line_ ? static_cast<QWidget&>(*line_) : *page_; }

// A page takes the mouse at its viewport, but keys and focus at the widget itself.
QWidget& Editor::target() const { return line_ ? static_cast<QWidget&>(*line_) : *page_->viewport(); }

// Each line end before it has a byte more than characters.
int Editor::byteAt(int position) const
{
    // Position 9 in the third block, number 2, gives 11.
    return line_ ? position : position + page_->document()->findBlock(position).blockNumber();
}

int Editor::positionAt(int byte) const
{
    if (line_)
        return std::clamp(byte, 0, int(line_->text().size()));
    QTextBlock block = page_->document()->begin();
    const auto begin = [](const QTextBlock& b) { return b.position() + b.blockNumber(); };
    // Stops at the last block that starts at or before the byte. In "ab\r\ncd" the blocks start at
    // 0 and 4: byte 4 gives position 3, the c, while byte 3, inside the pair, is clamped to 2, the
    // end of "ab". A block's length includes its end, hence the - 1. Negative bytes give 0, huge
    // ones the end of the text.
    while (block.next().isValid() && begin(block.next()) <= byte)
        block = block.next();
    return block.position() + std::clamp(byte - begin(block), 0, block.length() - 1);
}

std::string Editor::text() const { return bytesOf(line_ ? line_->text() : page_->toPlainText()); }

void Editor::setText(std::string_view text)
{
    if (line_)
        line_->setText(qtText(text));
    else
        page_->setPlainText(qtText(text));
}

void Editor::insert(std::string_view text)
{
    if (line_)
        line_->insert(qtText(text));
    else
        page_->insertPlainText(qtText(text));
}

Editor::Selection Editor::selection() const
{
    if (page_) {
        const QTextCursor cursor = page_->textCursor();
        return {byteAt(cursor.anchor()), byteAt(cursor.position())};
    }
    const int caret = line_->cursorPosition();
    if (!line_->hasSelectedText())
        return {caret, caret};
    // A QLineEdit tells only the two ends, and the caret is at one of them, so the anchor is the
    // other: from 2 to 6 with the caret at 2, it is 6.
    return {line_->selectionStart() == caret ? line_->selectionEnd() : line_->selectionStart(), caret};
}

void Editor::select(Selection wanted)
{
    const int anchor = positionAt(wanted.anchor), caret = positionAt(wanted.caret);
    if (line_) {
        // A negative length selects backwards and leaves the caret in front.
        line_->setSelection(anchor, caret - anchor);
        return;
    }
    QTextCursor cursor = page_->textCursor();
    // The first call moves anchor and caret together, the second the caret alone, so their order
    // matters.
    cursor.setPosition(anchor);
    cursor.setPosition(caret, QTextCursor::KeepAnchor);
    page_->setTextCursor(cursor);
}

std::string Editor::selectedText() const
{
    return bytesOf(line_ ? line_->selectedText() : page_->textCursor().selectedText());
}

bool Editor::canUndo() const { return line_ ? line_->isUndoAvailable() : page_->document()->isUndoAvailable(); }

void Editor::undo()
{
    if (line_)
        line_->undo();
    else
        page_->undo();
}

void Editor::emptyUndo()
{
    if (page_) {
        page_->document()->clearUndoRedoStacks();
        return;
    }
    const Selection before = selection();
    // The text stays the same, so neither a change nor a new selection may be reported. setText
    // also moves the caret to the end, which is why the selection is put back.
    const QSignalBlocker quiet(line_.get());
    line_->setText(line_->text());  // the only way
    select(before);
}

void Editor::setReadOnly(bool readOnly)
{
    if (line_)
        line_->setReadOnly(readOnly);
    else
        page_->setReadOnly(readOnly);
}

void Editor::setPasswordCharacter(char character)
{
    if (!line_)
        return;
    auto style = std::make_unique<PasswordStyle>(character ? character : '*');
    // The widget doesn't own its style. It must have the new one before the assignment below
    // deletes the old.
    line_->setStyle(style.get());
    style_ = std::move(style);
    line_->setEchoMode(character ? QLineEdit::Password : QLineEdit::Normal);
}

void Editor::setFont(const QFont& font) { widget().setFont(font); }

void Editor::place(RECT screen)
{
    const QSize before = widget().size();
    widget().setGeometry(screen.left, screen.top, screen.right - screen.left, screen.bottom - screen.top);
    // A mere move breaks no lines anew.
    if (widget().size() == before)
        return;
    // One that isn't shown hears of it only when it draws; lines must break now.
    send(widget(), QResizeEvent(widget().size(), before));
}

// For any other reason it would forget its selection.
void Editor::setFocus(bool gained)
{
    send(widget(), QFocusEvent(gained ? QEvent::FocusIn : QEvent::FocusOut, Qt::ActiveWindowFocusReason));
}

void Editor::key(int qtKey, Qt::KeyboardModifiers modifiers)
{
    // The event carries no text, so it can move and delete but not type; letters come through
    // insert.
    send(widget(), QKeyEvent(QEvent::KeyPress, qtKey, modifiers));
}

void Editor::mouse(Mouse what, POINT at, Qt::KeyboardModifiers modifiers)
{
    // Indexed by Mouse, so the order must be that of its values.
    constexpr QEvent::Type types[] = {QEvent::MouseButtonPress, QEvent::MouseMove, QEvent::MouseButtonRelease,
                                      QEvent::MouseButtonDblClick};
    // A press on selected text would begin to drag it, in a loop of its own.
    if (page_ && what == Mouse::Press && !(modifiers & Qt::ShiftModifier)) {
        // Clearing keeps the caret. With Shift the selection stays, as the press is to extend it.
        QTextCursor cursor = page_->textCursor();
        cursor.clearSelection();
        page_->setTextCursor(cursor);
    }
    const QPointF place(at.x, at.y);
    // A move has no button that caused it, but the left one is held; a release has been caused by
    // the left one, and none is held any more.
    send(target(),
         QMouseEvent(types[int(what)], place, place, what == Mouse::Move ? Qt::NoButton : Qt::LeftButton,
                     what == Mouse::Release ? Qt::NoButton : Qt::LeftButton, modifiers));
}

void Editor::draw(QPainter& painter, POINT at, const Colours& colours)
{
    QPalette palette;
    palette.setColor(QPalette::Base, Qt::transparent);  // the ground is there already
    palette.setColor(QPalette::Text, colour(colours.text));
    // A hidden selection is painted with a clear ground and the usual text colour, so nothing has
    // to be deselected.
    palette.setColor(QPalette::Highlight, colours.showSelection ? colour(colours.selected) : Qt::transparent);
    palette.setColor(QPalette::HighlightedText, colour(colours.showSelection ? colours.selectedText : colours.text));
    // Setting a palette sends the widget a change event, which is spared when nothing differs.
    if (palette != widget().palette())
        widget().setPalette(palette);
    // DrawChildren without the window's background leaves the ground as it is.
    widget().render(&painter, QPoint(at.x, at.y), QRegion(), QWidget::DrawChildren);
}

std::vector<int> Editor::lineStarts() const
{
    if (line_)
        return {0};
    std::vector<int> starts;
    for (QTextBlock block = page_->document()->begin(); block.isValid(); block = block.next()) {
        // Layout is put off until needed, and without this the line count could be out of date.
        page_->document()->documentLayout()->blockBoundingRect(block);  // breaks its lines
        const QTextLayout* const layout = block.layout();
        // A block without lines still counts as one. One that starts at byte 10 and wraps after 20
        // characters gives 10 and 30.
        for (int i = 0; i < std::max(1, layout->lineCount()); i++)
            starts.push_back(byteAt(block.position()) + (i ? layout->lineAt(i).textStart() : 0));
    }
    return starts;
}

QScrollBar* Editor::bar(bool down) const
{
    // Null for a single line, so callers must check before use.
    return line_ ? nullptr : down ? page_->verticalScrollBar() : page_->horizontalScrollBar();
}

void Editor::showCaret()
{
    // A QLineEdit keeps its caret in view by itself.
    if (page_)
        page_->ensureCursorVisible();
}

}
